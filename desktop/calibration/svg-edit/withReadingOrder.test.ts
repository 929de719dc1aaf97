import { expect, it } from "vitest"
import { withReadingOrder } from "./withReadingOrder.ts"

const page = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720">${content}</svg>`

const english = "Our team in the Middle East"
const hebrew = "ארבע שאלות על התוצאות של הרבעון"
it.each([
  ["ارتفعت المبيعات بنسبة 12% في Vantelo.", true, true],
  ["Excel: תיאור התוצאות", false, true],
  ["Dr. محمد", false, true],
  ["• Excel", false, true],
  ["Sales in תל אביב", false, false],
  ["+5%", false, false],
])("shows %j in the order of the deck", (words, ...isLeftwards) => {
  const shown = [english, hebrew].map((others) => withReadingOrder(page(`<text>${words}</text><text>${others}</text>`)))
  const found = shown.map((svg) => /<text>([\u2066\u2067]?)/.exec(svg)?.[1] === "\u2067")
  expect(found).toEqual(isLeftwards)
})

it("changes no page that has no such words, and none that can't be read", () => {
  for (const svg of [page("<text>Sales</text>"), `<svg><text>${hebrew}</svg>`]) expect(withReadingOrder(svg)).toBe(svg)
})
