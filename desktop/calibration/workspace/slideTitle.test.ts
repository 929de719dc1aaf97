import { expect, it } from "vitest"
import { XmlSvgEditTransformer } from "../svg-edit/XmlSvgEditTransformer.ts"
import { slideTitle } from "./slideTitle.ts"

const text = (y: number, size: number, words: string, id = `text-${y}`) =>
  `<text id="${id}" x="60" y="${y}" font-size="${size}">${words}</text>`

it.each([
  ["the heading above a larger figure", [text(90, 36, "Revenue is up"), text(400, 120, "+18%")], "Revenue is up"],
  ["the largest words of a cover", [text(420, 60, "第三季度汇报"), text(500, 24, "业绩与风险")], "第三季度汇报"],
  [
    "what the page itself calls so",
    [text(60, 30, "Finance"), text(120, 28, "Margin held", "title-text")],
    "Margin held",
  ],
  ["a title with hardly a letter", [text(60, 30, "Q1 '26", "title-text"), text(120, 28, "Margin held")], "Q1 '26"],
  [
    "a title that has grown",
    [text(60, 30, "long ".repeat(40), "title"), text(120, 28, "Below")],
    "long ".repeat(40).trim(),
  ],
  ["words whose letters stand apart", [text(90, 36, "申 请 表"), text(400, 24, "第一页")], "申 请 表"],
  ["nothing where only figures stand", [text(90, 36, "48.4")], undefined],
])("calls a slide by %s", (_which, texts, title) => {
  const page = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720">${texts.join("")}</svg>`
  expect(slideTitle(new XmlSvgEditTransformer().inspect(page))).toBe(title)
})
