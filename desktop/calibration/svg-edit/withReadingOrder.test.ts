import { expect, it } from "vitest"
import { withReadingOrder } from "./withReadingOrder.ts"

const page = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720">${content}</svg>`

const english = "Our team in the Middle East"
const hebrew = "ארבע שאלות על התוצאות של הרבעון"
const [rightwards, leftwards] = ["\u2066", "\u2067"]

it.each([
  ["ارتفعت المبيعات بنسبة 12% في Vantelo.", true, true],
  ["Excel: תיאור התוצאות", false, true],
  ["Dr. محمد", false, true],
  ["• Excel", false, true],
  ["Sales in תל אביב", false, false],
  ["+5%", false, false],
])("shows %j in the order of the deck", (words, ...isLeftwards) => {
  const text = `<text text-anchor="end">${words}</text>`
  const shown = [english, hebrew].map((others) => withReadingOrder(page(`${text}<text>${others}</text>`)))
  expect(shown.map((svg) => svg.includes(leftwards + words))).toEqual(isLeftwards)
})

it.each([
  ["real bullets, which are no words", "start", ["• Excel", "• Word"], [rightwards, rightwards]],
  ["the items of a list", "start", ["• Excel", "• תל אביב"], [leftwards, leftwards]],
  ["lines that are one paragraph", "middle", ["התוצאות של הרבעון", "+5%"], [leftwards, leftwards]],
  ["a figure with its name below", "middle", ["+5%", "התוצאות של הרבעון"], [rightwards, leftwards], 40],
])("reads %s as the deck does", (_, anchor, words, signs, size = 16) => {
  const [above, below] = words.map((line, index) => `<tspan x="600" y="${100 + 30 * index}">${line}</tspan>`)
  const text = `<text text-anchor="${anchor}" font-size="16">${above!.replace(" ", ` font-size="${size}" `)}${below}</text>`
  const shown = withReadingOrder(page(`${text}<text>${hebrew}</text>`))
  expect(words.map((line) => shown[shown.indexOf(line) - 1])).toEqual(signs)
})

it("leaves blanks around words where they take no room", () => {
  const shown = withReadingOrder(page(`<text>\n  ערב <tspan>טוב</tspan>\n</text>`))
  expect(shown).toContain("<text>\n  \u2067ערב <tspan>טוב\u2069</tspan>\n</text>")
})

it("changes no text without such words on an English page, and no page that can't be read", () => {
  const sales = '<text x="10 30 50 60 80">Sales</text>'
  expect(withReadingOrder(page(`${sales}<text>Dr. محمد</text>`))).toContain(sales)
  for (const svg of [page(sales), `<svg><text>${hebrew}</svg>`]) expect(withReadingOrder(svg)).toBe(svg)
})
