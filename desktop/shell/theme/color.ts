/** Gamma-encoded channels, as a page's style has them, from 0 to 1. */
export interface Rgb {
  readonly r: number
  readonly g: number
  readonly b: number
}

/** A colour as the eye orders it: lightness from 0 to 1, chroma from 0 for grey, hue in degrees. */
export interface Oklch {
  readonly l: number
  readonly c: number
  readonly h: number
}

type Vector = readonly [number, number, number]
type Matrix = readonly [Vector, Vector, Vector]

export const clamp = (value: number, min: number, max: number): number => Math.max(min, Math.min(max, value))

/** The angle as one from 0 up to 360 degrees. */
export const hue = (angle: number): number => ((angle % 360) + 360) % 360

/** Reads "#abc", "#aabbcc", and both with an alpha pair, which is left out. What isn't hexadecimal reads as black. */
export const hexToRgb = (hex: string): Rgb => {
  const text = hex.replace("#", "")
  const digits = text.length === 3 || text.length === 4 ? text.replaceAll(/./g, "$&$&") : text
  const number = Number.parseInt(`0${/^[\da-f]*/i.exec(digits.length === 8 ? digits.slice(0, 6) : digits)?.[0]}`, 16)
  return { r: ((number >> 16) & 255) / 255, g: ((number >> 8) & 255) / 255, b: (number & 255) / 255 }
}

const byte = (channel: number) => Math.round(clamp(channel, 0, 1) * 255)

export const rgbToHex = (r: number, g: number, b: number): string =>
  `#${[r, g, b].map((channel) => byte(channel).toString(16).padStart(2, "0")).join("")}`

export const linearToSrgb = (channel: number): number =>
  channel <= 0.0031308 ? 12.92 * channel : 1.055 * channel ** (1 / 2.4) - 0.055

export const srgbToLinear = (channel: number): number =>
  channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4

// The reference matrices of OKLab.
const linearToCones: Matrix = [
  [0.4122214708, 0.5363325363, 0.0514459929],
  [0.2119034982, 0.6806995451, 0.1073969566],
  [0.0883024619, 0.2817188376, 0.6299787005],
]
const conesToLab: Matrix = [
  [0.2104542553, 0.793617785, -0.0040720468],
  [1.9779984951, -2.428592205, 0.4505937099],
  [0.0259040371, 0.7827717662, -0.808675766],
]
const labToCones: Matrix = [
  [1, 0.3963377774, 0.2158037573],
  [1, -0.1055613458, -0.0638541728],
  [1, -0.0894841775, -1.291485548],
]
const conesToLinear: Matrix = [
  [4.0767416621, -3.3077115913, 0.2309699292],
  [-1.2684380046, 2.6097574011, -0.3413193965],
  [-0.0041960863, -0.7034186147, 1.707614701],
]

const product = ([x, y, z]: Vector, [a, b, c]: Vector) => x * a + y * b + z * c
const transform = ([first, second, third]: Matrix, vector: Vector): Vector => [
  product(first, vector),
  product(second, vector),
  product(third, vector),
]
const each = ([x, y, z]: Vector, change: (value: number) => number): Vector => [change(x), change(y), change(z)]

const degrees = 180 / Math.PI

export const rgbToOklch = (r: number, g: number, b: number): Oklch => {
  const cones = transform(linearToCones, each([r, g, b], srgbToLinear))
  const [l, greenRed, blueYellow] = transform(conesToLab, each(cones, Math.cbrt))
  return { l, c: Math.hypot(greenRed, blueYellow), h: hue(Math.atan2(blueYellow, greenRed) * degrees) }
}

/** The channels lie outside 0 to 1 for a colour that screens don't have. */
export const oklchToRgb = ({ l, c, h }: Oklch): Rgb => {
  const cones = transform(labToCones, [l, c * Math.cos(h / degrees), c * Math.sin(h / degrees)])
  const [r, g, b] = each(
    transform(
      conesToLinear,
      each(cones, (cone) => cone ** 3),
    ),
    linearToSrgb,
  )
  return { r, g, b }
}

const isOnScreen = (color: Oklch) =>
  Object.values(oklchToRgb(color)).every((channel: number) => channel >= 0 && channel <= 1)

/** The colour itself, or one of less chroma that screens have. */
export const fitOklch = ({ l, c, h }: Oklch): Oklch => fade({ l: clamp(l, 0, 1), c: Math.max(c, 0), h: hue(h) }, 24)

const fade = (color: Oklch, steps: number): Oklch => {
  if (isOnScreen(color)) return color
  return steps === 0 ? { ...color, c: 0 } : fade({ ...color, c: color.c * 0.9 }, steps - 1)
}

export const hexToOklch = (hex: string): Oklch => {
  const { r, g, b } = hexToRgb(hex)
  return rgbToOklch(r, g, b)
}

export const oklchToHex = (color: Oklch): string => {
  const { r, g, b } = oklchToRgb(fitOklch(color))
  return rgbToHex(r, g, b)
}

/** The colour `amount` of the way from one to the other. The hue takes the shorter way round. */
export const mixColors = (from: string, to: string, amount: number): string => {
  const a = hexToOklch(from)
  const b = hexToOklch(to)
  return oklchToHex({
    l: a.l + (b.l - a.l) * amount,
    c: a.c + (b.c - a.c) * amount,
    h: a.h + hueDifference(a.h, b.h) * amount,
  })
}

/** From -180 up to 180. */
export const hueDifference = (from: number, to: number): number => ((((to - from) % 360) + 540) % 360) - 180

/** Adds to the lightness, multiplies the chroma and turns the hue. */
export const shift = (color: string, { l = 0, c = 1, h = 0 }: Partial<Oklch>): string => {
  const from = hexToOklch(color)
  return oklchToHex({ l: from.l + l, c: from.c * c, h: from.h + h })
}

/** What a colour of this opacity looks like on the background. */
export const blend = (color: string, background: string, alpha: number): string => {
  const over = hexToRgb(color)
  const under = hexToRgb(background)
  const mix = (channel: keyof Rgb) => over[channel] * alpha + under[channel] * (1 - alpha)
  return rgbToHex(mix("r"), mix("g"), mix("b"))
}

export const withAlpha = (color: string, alpha: number): string => {
  const { r, g, b } = hexToRgb(color)
  return `rgba(${byte(r)}, ${byte(g)}, ${byte(b)}, ${alpha})`
}

export const getHex = (value: unknown): string | undefined =>
  typeof value === "string" && value.startsWith("#") ? value : undefined

const luminance = (hex: string) => {
  const { r, g, b } = hexToRgb(hex)
  return product([0.2126, 0.7152, 0.0722], each([r, g, b], srgbToLinear))
}

/** From 1 for equal colours to 21 for black on white. */
export const contrast = (one: string, other: string): number => {
  const [darker, lighter] = [luminance(one), luminance(other)].toSorted((a, b) => a - b) as [number, number]
  return (lighter + 0.05) / (darker + 0.05)
}
