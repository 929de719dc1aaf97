import { expect, it } from "vitest"
import { XmlSvgEditTransformer } from "./XmlSvgEditTransformer.ts"

const page = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720">${content}</svg>`

it.each([
  ["", 600, 660],
  ['text-anchor="end"', 540, 600],
  ['direction="rtl"', 540, 600],
  ['direction="rtl" text-anchor="end"', 600, 660],
  ['direction="rtl" text-anchor="middle"', 570, 630],
])("measures a text with %j where it stands, and ends its lines before its neighbours", (attributes, left, right) => {
  const transformer = new XmlSvgEditTransformer()
  const near = `<rect x="${left - 80}" y="80" width="20" height="20"/><rect x="${right + 60}" y="80" width="20" height="20"/>`
  const svg = page(`${near}<text id="t" x="600" y="96" font-size="10" ${attributes}>Ten letter</text>`)
  const boxIn = (each: string) => transformer.inspect(each).elements.find(({ id }) => id === "t")!
  const { x, width } = boxIn(svg)
  expect([Math.round(x), Math.round(x + width)]).toEqual([left, right])
  const value = "Ten letter ".repeat(9).trim()
  const written = boxIn(transformer.apply(svg, [{ type: "set-text", elementId: "t", value }]).svg)
  expect(written.x).toBeGreaterThan(left - 60)
  expect(written.x + written.width).toBeLessThan(right + 60)
})
