import { blend, clamp, contrast, getHex, hexToOklch, shift, withAlpha } from "./color.ts"
import { type ColorScale, generateNeutralAlphaScale, generateNeutralScale, generateScale } from "./colorScale.ts"
import { getColors, type ThemeColors, type ThemeVariant } from "./ThemeVariant.ts"

/** The colour at one of a scale's steps, 1 to 12. */
type Steps = (step: number) => string

/** What the colours of all tokens are mixed from. */
export interface ThemeInk {
  readonly colors: ThemeColors
  /** The one of two values that belongs to the mode. */
  readonly pick: <Value>(light: Value, dark: Value) => Value
  readonly neutral: Steps
  readonly neutralAlpha: Steps
  readonly primary: Steps
  readonly accent: Steps
  readonly interactive: Steps
  readonly success: Steps
  readonly warning: Steps
  readonly critical: Steps
  readonly info: Steps
  readonly amber: Steps
  readonly blue: Steps
  readonly diffAdd: Steps
  readonly diffDelete: Steps
  /** The colour of running text in a theme with a palette. */
  readonly body: string
  /** Black or white, whichever is easier to read on this colour. */
  readonly on: (fill: string) => string
  /** A translucent colour, or what it looks like on the background if that is known. */
  readonly alphaTone: (color: string, alpha: number) => string
  /** The ink for a border, in a theme with a palette. */
  readonly borderTone: (light: number, dark: number) => string
  /** A colour of the palette for texts that it marks. */
  readonly content: (seed: string, scale: Steps) => string
}

const stepsOf =
  (scale: ColorScale): Steps =>
  (step) =>
    scale[step - 1] ?? ""

export const mixInk = (variant: ThemeVariant, isDark: boolean): ThemeInk => {
  const colors = getColors(variant)
  const pick = <Value>(light: Value, dark: Value) => (isDark ? dark : light)
  const scaleOf = (seed: string) => stepsOf(generateScale(seed, isDark))
  const neutralScale = generateNeutralScale(colors.neutral, isDark, colors.ink)
  const neutral = stepsOf(neutralScale)

  const ink = colors.ink ?? colors.neutral
  const inkLightness = hexToOklch(ink).l
  const givenBackground = variant.overrides?.["background-base"]
  const background = getHex(givenBackground) ?? neutral(1)
  const isOverlay = Boolean(givenBackground) && getHex(givenBackground) === undefined
  const alphaTone = (color: string, alpha: number) =>
    isOverlay ? withAlpha(color, alpha) : blend(color, background, alpha)

  return {
    colors,
    pick,
    neutral,
    neutralAlpha: stepsOf(generateNeutralAlphaScale(neutralScale, isDark)),
    primary: scaleOf(colors.primary),
    accent: scaleOf(colors.accent),
    interactive: scaleOf(colors.interactive),
    success: scaleOf(colors.success),
    warning: scaleOf(colors.warning),
    critical: scaleOf(colors.error),
    info: scaleOf(colors.info),
    amber: scaleOf(shift(colors.warning, pick({ h: -22, l: -0.082, c: 0.94 }, { h: -16, l: -0.058, c: 1.14 }))),
    blue: scaleOf(shift(colors.interactive, { h: -12, l: 0.128, c: 1.12 })),
    diffAdd: scaleOf(colors.diffAdd ?? shift(colors.success, pick({ c: 0.55, l: 0.14 }, { c: 0.7, l: -0.18 }))),
    diffDelete: scaleOf(colors.diffDelete ?? shift(colors.error, pick({ c: 0.7, l: 0.08 }, { c: 0.82, l: -0.08 }))),
    body: isDark
      ? shift(ink, { l: 0.4 * Math.max(0, 0.88 - inkLightness), c: 1.04 })
      : shift(ink, { l: -0.24 * Math.max(0, inkLightness - 0.18), c: 1.02 }),
    on: (fill) => (contrast("#ffffff", fill) > contrast("#000000", fill) ? "#ffffff" : "#000000"),
    alphaTone,
    borderTone: (light, dark) => alphaTone(ink, clamp(pick(light + 0.024, dark + 0.024 + 0.08), 0, 1)),
    content: (seed, scale) => {
      const isPale = isDark && hexToOklch(seed).l > 0.84
      return shift(isPale ? shift(seed, { c: 1.18 }) : scale(11), pick({ l: -0.024, c: 1.18 }, { l: 0.034, c: 1.3 }))
    },
  }
}
