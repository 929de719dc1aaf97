import { findTemplateAdaptation } from "@vantelo/contracts/templateAdaptation"
import { describe, expect, it } from "vitest"
import { canonicalizeSvg } from "../../runtime/svg/canonicalizeSvg.ts"
import { fontMetricsIn } from "../../runtime/svg/fontMetricsIn.ts"
import { shippedPages, skillRoot } from "../testing/shippedTemplates.ts"
import { candidateOf } from "./templateCandidate.ts"
import { templateAdaptationViolation, SOURCE } from "./templateAdaptationViolation.ts"

const faithful = findTemplateAdaptation("template-faithful")!
const reflow = findTemplateAdaptation("template-reflow")!

const metrics = fontMetricsIn(skillRoot)

/** The page as it is saved, with the name of the one that it is built on. */
const saved = (svg: string, source: string) =>
  canonicalizeSvg(svg.replace("<svg ", `<svg ${SOURCE}="${source}" `), { metrics })

describe("a page that follows its template", () => {
  it("passes with words of its own, on every page of the shipped layouts and decks", () => {
    const pages = shippedPages("{layouts,decks}/*")
    expect(pages.length).toBeGreaterThan(50)
    const refused = pages.flatMap((page) => {
      const written = page.content.replaceAll(/>[^<>{}]*\p{L}[^<>{}]*</gu, ">Harbour 港口<")
      const violation = templateAdaptationViolation(faithful, [page], saved(written, page.relative))
      return violation ? [{ page, violation }] : []
    })
    expect(refused).toEqual([])
  })
})

const candidate = {
  relative: "02_content.svg",
  content: `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720">
  <rect id="bar" x="0" y="0" width="40" height="720" fill="#0B3C49"/>
  <text id="claim" x="60" y="700" font-size="12" data-pptx-fixed="true">Tern Ferries</text>
  <g id="body" data-pptx-placeholder="body" data-pptx-bounds="80 100 1000 200">
    <text id="words" x="80" y="140" font-size="24" fill="#101417" data-pptx-carrier="true">Example</text>
  </g>
  <g id="photo" data-pptx-placeholder="picture"><image id="shown" href="../images/a.png" x="1" y="1" width="9" height="9"/></g>
  <g id="sales" data-pptx-replace-with="chart"><metadata type="application/json">{}</metadata><rect id="q1" width="4" height="5"/></g>
</svg>`,
}

const lines = (...places: readonly string[]) =>
  `>${places.map((place) => `<tspan ${place}>A line</tspan>`).join("")}</text>`

const changed = (from: string, to: string) => {
  expect(candidate.content).toContain(from)
  return saved(candidate.content.replace(from, to), candidate.relative)
}

describe("a page with a change", () => {
  const two = lines('x="80" y="140"', 'x="80" y="180"')
  it.each<[string, string, string, (string | undefined)?, (string | undefined)?]>([
    ["of words", ">Example<", ">Sales grew<"],
    ["of a picture in its frame", 'href="../images/a.png" x="1"', 'href="../images/b.png" x="3"'],
    ["of a chart's values", '<rect id="q1" width="4"', '<rect id="q1" width="7"'],
    ["of a colour", 'fill="#0B3C49"', 'fill="#FF0000"', '#bar 的 fill 应为 "#0B3C49"', "#bar"],
    ["of a place", 'x="0" y="0" width="40"', 'x="9" y="0" width="40"', '#bar 的 x 应为 "0"', "#bar"],
    ["of words that belong to the template", "Tern Ferries", "Gull Ferries", "“Tern Ferries”", "#claim"],
    [
      "of an element too many",
      '<g id="photo"',
      '<rect id="new" width="9" height="9"/><g id="photo"',
      "#photo",
      "#photo",
    ],
    ["of lines in the text's area", ">Example</text>", two, "#words 多出"],
    ["of lines that leave it", ">Example</text>", lines('x="80" y="140"', 'x="80" y="340"'), "#words", "#words"],
    ["of lines that begin elsewhere", ">Example</text>", lines('x="80" y="140"', 'x="90" y="180"'), "#words", "#words"],
    ["of lines in bold", ">Example</text>", lines('x="80" y="140" font-weight="700"'), "#words", "#words"],
  ])("%s", (_what, from, to, strictly, withReflow) => {
    const svg = changed(from, to)
    for (const [policy, place] of [
      [faithful, strictly],
      [reflow, withReflow],
    ] as const) {
      const violation = templateAdaptationViolation(policy, [candidate], svg)
      if (place === undefined) expect(violation).toBeUndefined()
      else expect(violation?.place).toContain(place)
    }
  })

  it("of colours passes where a brand brings them", () => {
    const svg = changed('fill="#0B3C49"', 'fill="#A62B1F"')
    expect(templateAdaptationViolation(faithful, [candidate], svg, { restyled: true })).toBeUndefined()
  })

  it("names its source among those that were offered", () => {
    const violation = templateAdaptationViolation(faithful, [candidate], saved(candidate.content, "09_data.svg"))
    expect(violation?.place).toContain("02_content.svg")
  })
})

it.each([
  ["team/chapter-cover.svg", "", "section"],
  ["team-case-study.svg", "", "case"],
  ["04.svg", 'data-pptx-page-role=" Cover "', "cover"],
  ["04.svg", 'data-pptx-layout="data"', "data"],
  ["04.svg", "", undefined],
])("the page %s with %s is one of the kind %s", (relative, attribute, role) => {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" ${attribute}><text>A</text><text data-pptx-fixed="true">B</text></svg>`
  expect(candidateOf({ relative, content: svg })).toMatchObject({ role, slots: 1 })
})
