import { expect, it } from "vitest"
import { SVG_NAMESPACE } from "../../runtime/svg/SvgDocument.ts"
import { readPage, writePage } from "./SvgPage.ts"

it.each([
  ["<text>Up to \u00015 %</text>", "0001", "<text>Up to "],
  ["<text>Half an emoji: &#xD83D;</text>", "D83D", "<text>Half an emoji: "],
  ['<text font-family="Arial\u000B"/>', "000B", '<text font-family="Arial'],
])("tells where on a page a sign stands that none can hold: %j", (content, code, before) => {
  const page = readPage(`<svg xmlns="${SVG_NAMESPACE}">${content}</svg>`)
  expect(() => writePage(page)).toThrow(
    new Error(
      `SVG source holds U+${code}, which no page can, after "${`<svg xmlns="${SVG_NAMESPACE}">${before}`.slice(-50)}"`,
    ),
  )
})
