const pixelsOf: Readonly<Record<string, number>> = {
  "": 1,
  px: 1,
  pt: 4 / 3,
  pc: 16,
  in: 96,
  cm: 96 / 2.54,
  mm: 96 / 25.4,
  q: 96 / 101.6,
}

export interface LengthContext {
  /** Of the element that the length belongs to. */
  readonly fontSize: number
  /** What a percentage is taken of. */
  readonly whole: number
}

/** The length as a plain number, or undefined when it is none. */
export const plainLength = (written: string, { fontSize, whole }: LengthContext): number | undefined => {
  const [, number, unit = ""] =
    /^\s*([+-]?(?:\d{1,12}(?:\.\d*)?|\.\d+)(?:e[+-]?\d{1,3})?)\s*([a-z%]*)\s*$/i.exec(written) ?? []
  if (number === undefined) return undefined
  const factor = relative(unit.toLowerCase(), fontSize, whole) ?? pixelsOf[unit.toLowerCase()]
  const length = Number(number) * (factor ?? NaN)
  return Number.isFinite(length) ? Math.round(length * 1000) / 1000 : undefined
}

const relative = (unit: string, fontSize: number, whole: number) => {
  if (unit === "em") return fontSize
  if (unit === "rem") return 16
  if (unit === "ex") return fontSize / 2
  return unit === "%" ? whole / 100 : undefined
}
