import { blend, clamp, hexToOklch, mixColors, type Oklch, oklchToHex } from "./color.ts"

/** Twelve colours of one kind, from that of a background to that of a text on it. */
export type ColorScale = readonly string[]

/** For each of the twelve steps, in light and in dark mode. */
interface Curves {
  readonly light: readonly number[]
  readonly dark: readonly number[]
}

const of = <Value>({ light, dark }: { readonly light: Value; readonly dark: Value }, isDark: boolean): Value =>
  isDark ? dark : light

// Steps 9 to 11 follow the lightness of the seed where their entry is a function.
type Lightness = number | ((seed: number) => number)

const colorLightness: { readonly light: readonly Lightness[]; readonly dark: readonly Lightness[] } = {
  light: [
    ...[0.993, 0.983, 0.962, 0.936, 0.906, 0.866, 0.811, 0.74],
    (seed) => seed,
    (seed) => Math.max(seed - 0.036, 0),
    ...[0.49, 0.27],
  ],
  dark: [
    ...[0.118, 0.138, 0.167, 0.202, 0.246, 0.304, 0.378, 0.468],
    (seed) => clamp(seed * 0.825, 0.53, 0.705),
    (seed) => clamp(seed * 0.89, 0.61, 0.79),
    (seed) => clamp(seed + 0.033, 0.868, 0.943),
    0.984,
  ],
}

const colorChroma: Curves = {
  light: [0.12, 0.24, 0.46, 0.68, 0.84, 0.98, 1.08, 1.16, 1.22, 1.26, 1.18, 0.98],
  dark: [0.52, 0.68, 0.86, 1.02, 1.14, 1.24, 1.36, 1.48, 1.56, 1.64, 1.62, 1.15],
}

const neutralLightness: typeof colorLightness = {
  light: [0.991, 0.979, 0.964, 0.946, 0.931, 0.913, 0.891, 0.83, (seed) => seed, 0.617, 0.542, 0.205],
  dark: [
    ...[0.138, 0.156, 0.178, 0.202, 0.232, 0.272, 0.326, 0.404],
    (seed) => clamp(seed * 0.83, 0.43, 0.55),
    ...[0.596, 0.719, 0.956],
  ],
}

const neutralMaxChroma = { light: 0.04, dark: 0.068 }

/** How much of the ink is in each step between the background and the ink. */
const inkAmount: Curves = {
  light: [0, 0.022, 0.042, 0.068, 0.102, 0.146, 0.208, 0.296, 0.432, 0.61, 0.81, 0.965],
  dark: [0, 0.018, 0.039, 0.064, 0.097, 0.143, 0.212, 0.31, 0.46, 0.649, 0.845, 0.984],
}

const neutralAlpha: Curves = {
  light: [0.03, 0.06, 0.1, 0.145, 0.2, 0.265, 0.35, 0.47, 0.61, 0.74, 0.86, 0.97],
  dark: [0.038, 0.066, 0.1, 0.142, 0.19, 0.252, 0.334, 0.446, 0.58, 0.718, 0.854, 0.985],
}

const lightnessOf = (step: Lightness, seed: number) => (typeof step === "number" ? step : step(seed))

/** The scale of a colour that means something, such as that of errors. */
export const generateScale = (seed: string, isDark: boolean): ColorScale => {
  const { l, c, h } = hexToOklch(seed)
  const chroma = of(colorChroma, isDark)
  return of(colorLightness, isDark).map((step, index) =>
    oklchToHex({ l: lightnessOf(step, l), c: c * (chroma[index] ?? 1), h }),
  )
}

/** The scale of greys. With an ink, it leads from the background to that. */
export const generateNeutralScale = (seed: string, isDark: boolean, ink?: string): ColorScale => {
  const { l, c, h } = hexToOklch(seed)
  if (ink) {
    const background = oklchToHex(isDark ? sunkenBackground({ l, c, h }) : liftedBackground({ l, c, h }))
    return of(inkAmount, isDark).map((amount) => mixColors(background, ink, amount))
  }
  const chroma = Math.min(c, of(neutralMaxChroma, isDark))
  return of(neutralLightness, isDark).map((step) => oklchToHex({ l: lightnessOf(step, l), c: chroma, h }))
}

const sunkenBackground = ({ l, c, h }: Oklch): Oklch => {
  const depth = clamp(0.19 + 0.33 * Math.max(0, l - 0.12) + 1.95 * c, 0.17, 0.27)
  return { l: l * (1 - depth), c: c * Math.max(0, 1 - 0.12 * depth), h }
}

const liftedBackground = ({ l, c, h }: Oklch): Oklch => {
  const height = l < 0.82 ? 0.86 : clamp(0.1 + 3.2 * c + 0.35 * Math.max(0, 0.95 - l), 0.1, 0.28)
  return { l: l + (1 - l) * height, c: c * Math.max(0, 1 - height), h }
}

/** What the ink looks like on the background when it is more and more opaque. */
export const generateNeutralAlphaScale = (neutral: ColorScale, isDark: boolean): ColorScale => {
  const [background = ""] = neutral
  return of(neutralAlpha, isDark).map((alpha) => blend(neutral.at(-1) ?? "", background, alpha))
}
