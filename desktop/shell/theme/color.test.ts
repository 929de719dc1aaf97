/*
 * Checks the colour functions on known values: reading and writing hexadecimal, blending, the way
 * to OKLCH and back, and what happens to input out of range.
 */
import { expect, it } from "vitest"
import {
  blend,
  getHex,
  hexToOklch,
  hexToRgb,
  hue,
  mixColors,
  oklchToHex,
  rgbToHex,
  rgbToOklch,
  shift,
  withAlpha,
} from "./color.ts"

// Short forms double each digit, alpha is ignored, and the hash may be missing.
it.each(["#abc", "#abcd", "#aabbccdd", "aabbcc"])("%s reads as #aabbcc", (hex) => {
  expect(hexToRgb(hex)).toEqual(hexToRgb("#aabbcc"))
})

// Channels are limited to 0 to 1 before they are scaled, and 0.5 * 255 = 127.5 rounds up to 128,
// which is 80. Unreadable text becomes black.
it.each([
  [rgbToHex(1.2, -0.1, 0.5), "#ff0080"],
  [rgbToHex(...(Object.values(hexToRgb("#nothex")) as [number, number, number])), "#000000"],
  [blend("#ffffff", "#000000", 0.5), "#808080"],
  [withAlpha("#034cff", 0.3), "rgba(3, 76, 255, 0.3)"],
  [oklchToHex({ l: 1.2, c: 0.3, h: 20 }), "#ffffff"],
  [oklchToHex({ l: -0.2, c: 0.3, h: 20 }), "#000000"],
  [getHex("#0000000A"), "#0000000A"],
  [getHex("var(--text-weak)"), undefined],
  [hue(-30), 330],
  [hue(720), 0],
])("%s is %s", (actual, expected) => {
  expect(actual).toBe(expected)
})

it("red lies where OKLCH has it, and every colour finds its way back", () => {
  const red = rgbToOklch(1, 0, 0)
  expect([red.l, red.c, red.h].map((value) => value.toFixed(3))).toEqual(["0.628", "0.258", "29.234"])
  for (const hex of ["#12c905", "#034cff", "#f1ece8", "#808080"]) expect(oklchToHex(hexToOklch(hex))).toBe(hex)
})

it("a mixture takes the shorter way round the hues, and a colour without chroma is grey", () => {
  // Between 350 and 10 degrees the short way passes 0, the long one 180.
  const [one, other] = [350, 10].map((h) => oklchToHex({ l: 0.6, c: 0.1, h }))
  const { h } = hexToOklch(mixColors(one ?? "", other ?? "", 0.5))
  // The result may land on either side of 0, so 359 has to count as 1 away.
  expect(Math.min(h, 360 - h)).toBeLessThan(2)
  expect(shift("#034cff", { c: 0 })).toMatch(/^#(..)\1\1$/)
})
