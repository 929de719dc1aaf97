/** The channels of a colour as fractions between 0 and 1. */
export interface Rgb {
  readonly r: number
  readonly g: number
  readonly b: number
}

const sixDigits = (digits: string) => {
  const long = digits.length === 3 || digits.length === 4 ? digits.replace(/./gs, "$&$&") : digits
  return long.length === 8 ? long.slice(0, 6) : long
}

/** Reads "#rgb", "#rrggbb" and their forms with alpha, which is ignored. A text without digits is black. */
export const hexToRgb = (hex: string): Rgb => {
  const [digits] = /^[\da-f]*/i.exec(sixDigits(hex.replace("#", "")))!
  const channels = parseInt(digits || "0", 16)
  const channel = (shift: number) => ((channels >> shift) & 255) / 255
  return { r: channel(16), g: channel(8), b: channel(0) }
}

/** The CSS colour of a hex colour at an opacity. */
export const withAlpha = (color: string, alpha: number): string => {
  const { r, g, b } = hexToRgb(color)
  const [red, green, blue] = [r, g, b].map((fraction) => Math.round(fraction * 255))
  return `rgba(${red}, ${green}, ${blue}, ${alpha})`
}
