import { expect, it } from "vitest"
import { editSvg } from "./editSvg.ts"

const page = (text: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg"><g data-pptx-source-ref="sp2"><text>${text}</text></g></svg>`

it("ends lines where any program would, and leaves those alone that the deck has already", () => {
  const write = (old: string, text: string) =>
    editSvg(page(old), { replacements: [{ slotId: "sp2", text }], tableEdits: [], chartEdits: [] })
  expect(write("Old", "One\r\ntwo\rthree\u2028four\u0007")).toBe(page("One\ntwo\nthree\nfour"))
  expect(write("One\u2028two", "One\u2028two")).toBe(page("One\u2028two"))
})
