// @vitest-environment node
import { expect, it } from "vitest"
import { hexToRgb, withAlpha } from "./HexColor.ts"

it.each([
  ["#fff", [1, 1, 1]],
  ["0f08", [0, 1, 0]],
  ["#ff003380", [1, 0, 0.2]],
  ["#ff", [0, 0, 1]],
  ["teal", [0, 0, 0]],
])("reads the channels of %s", (hex, [r, g, b]) => {
  expect(hexToRgb(hex)).toEqual({ r, g, b })
})

it("writes a colour with an opacity as CSS", () => {
  expect(withAlpha("#211e1e", 0.2)).toBe("rgba(33, 30, 30, 0.2)")
})
