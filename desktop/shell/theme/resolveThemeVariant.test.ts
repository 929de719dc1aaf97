/*
 * Checks how a theme's palette or seeds, its overrides and the mode turn into named colours, with
 * the built-in theme as the sample. The light half of that theme supplies the colours for both
 * forms. Most checks go through resolveThemeVariant as a whole, and one looks at a single step of
 * generateScale.
 */
import { expect, it } from "vitest"
import { hexToOklch } from "./color.ts"
import { generateScale } from "./colorScale.ts"
import { qz2Background, qz2ThemeJson } from "./qz2Theme.ts"
import { resolveThemeVariant } from "./resolveThemeVariant.ts"

const { palette } = qz2ThemeJson.light
const { interactive, ...statusColors } = palette
/**
 * Holds the same entries as the palette, so a difference between the two results comes from the
 * form, not from the colours.
 */
const seeds = { ...statusColors, interactive }

it("windows begin in the background of the built-in theme", () => {
  const { light, dark } = qz2ThemeJson
  expect(resolveThemeVariant(light, false)["background-base"]).toBe(qz2Background.light)
  expect(resolveThemeVariant(dark, true)["background-base"]).toBe(qz2Background.dark)
})

// In dark mode the seed's lightness is multiplied by 0.825 and held between 0.53 and 0.705:
// #111111 has about 0.18, giving 0.15 and so 0.53, while #eeeeee has about 0.95, giving 0.78 and
// so 0.705. Rounding to bytes is why the comparison has a tolerance.
it("the ninth step of a light scale is as light as the seed, that of a dark one stays in between", () => {
  const ninth = (seed: string, isDark: boolean) => hexToOklch(generateScale(seed, isDark)[8] ?? "").l
  expect(ninth("#12c905", false)).toBeCloseTo(hexToOklch("#12c905").l, 2)
  expect(ninth("#111111", true)).toBeCloseTo(0.53, 2)
  expect(ninth("#eeeeee", true)).toBeCloseTo(0.705, 2)
})

it("every token has a colour, whichever way a theme is given", () => {
  for (const variant of [{ palette }, { seeds }]) {
    for (const isDark of [false, true]) {
      const colors = Object.entries(resolveThemeVariant(variant, isDark))
      expect(colors).toHaveLength(248)
      expect(colors.filter(([, color]) => !/^(#[\da-f]{6}(..)?|rgba\(.+\)|var\(--.+\))$/i.test(color))).toEqual([])
    }
  }
})

it("overrides take along the texts that follow from them", () => {
  const given = { "text-base": "#123456", "text-weak": "#777777", "text-strong": "#000001", "own-token": "red" }
  // The weaker text comes from the given #777777: lightness 0.569 plus 0.12 is 0.689, which is
  // #9b9b9b. With seeds, only text-stronger follows.
  expect(resolveThemeVariant({ palette, overrides: given }, false)).toMatchObject({
    ...given,
    "text-weaker": "#9b9b9b",
    "text-stronger": "#000001",
    "markdown-text": "#123456",
    "markdown-code-block": "#123456",
  })
  const { "text-weaker": derived } = resolveThemeVariant({ seeds }, false)
  expect(resolveThemeVariant({ seeds, overrides: given }, false)).toMatchObject({
    "text-weaker": derived,
    "text-stronger": "#000001",
    "markdown-text": "#1a1a1a",
  })
})

it("on a background that isn't known, borders are translucent", () => {
  const overrides = { "background-base": "transparent" }
  expect(resolveThemeVariant({ palette, overrides }, false)["border-base"]).toBe("rgba(23, 19, 17, 0.244)")
  expect(resolveThemeVariant({ palette }, false)["border-base"]).toMatch(/^#/)
})

it("a theme has a palette or seeds", () => {
  expect(() => resolveThemeVariant({ palette, seeds }, false)).toThrow("cannot define both `palette` and `seeds`")
  expect(() => resolveThemeVariant({}, false)).toThrow("requires `palette` or `seeds`")
})
