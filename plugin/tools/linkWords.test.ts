import { parseSvg, svgText } from "@vantelo/desktop/runtime/svg/SvgDocument"
import { expect, it } from "vitest"
import { linkWords } from "./linkWords.ts"

it.each([
  ["our plan", "See <tspan>our</tspan><tspan>plan</tspan>", "See <tspan>[our]</tspan><tspan>[plan]</tspan>"],
  ["E\u2011Mail", "E-Mail us", "[E-Mail] us"],
  ["\u26A0 Risks", "\u26A0\uFE0F Risks", "[\u26A0\uFE0F Risks]"],
])("%s opens its page however it is written anew", (text, written, linked) => {
  const page = parseSvg(`<svg xmlns="http://www.w3.org/2000/svg"><text>${written}</text></svg>`)
  linkWords(page.documentElement!, { text, before: "", address: "https://example.com" })
  const found = svgText(page)
    .replaceAll(/<a [^>]*>/g, "[")
    .replaceAll("</a>", "]")
  expect(found).toContain(`<text>${linked}</text>`)
})
