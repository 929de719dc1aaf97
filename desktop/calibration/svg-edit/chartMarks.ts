/** The slices of a drawn pie and the dots of a scatter chart: where numbers are equal, a label tells that of the nearest one. */
import type { Element } from "@xmldom/xmldom"
import { withDescendants } from "../../runtime/svg/SvgDocument.ts"
import { placeOf } from "./chartAxes.ts"
import { matrixOf, transformBox } from "./Matrix.ts"
import { numberAttribute } from "./SvgPage.ts"

type Point = Readonly<Record<"x" | "y", number>>

const numbersIn = (text: string) =>
  text
    .trim()
    .split(/[\s,]+/)
    .map(Number)

/** The middle of a slice's rim, which is the first arc of its path. */
const middleOfRim = (slice: Element): readonly Point[] => {
  const [, before, after] = /([-\d.]+[\s,]+[-\d.]+)\s*A([-\d.\s,]+)/.exec(slice.getAttribute("d") ?? "") ?? []
  if (!before || !after) return []
  const [startX = 0, startY = 0] = numbersIn(before)
  const [radius = 0, , , isLong, isClockwise, endX = 0, endY = 0] = numbersIn(after)
  const [across, down] = [endX - startX, endY - startY]
  const chord = Math.hypot(across, down)
  const toCentre = Math.sqrt(Math.max(0, radius ** 2 - (chord / 2) ** 2))
  const height = ((isLong ? radius + toCentre : radius - toCentre) / chord) * (isClockwise ? 1 : -1)
  return [{ x: startX + across / 2 + down * height, y: startY + down / 2 - across * height }]
}

const middleOfDot = (dot: Element): readonly Point[] => [
  { x: numberAttribute(dot, "cx"), y: numberAttribute(dot, "cy") },
]

/** In the order of the numbers that they show, as authors draw them. */
export const marksOf = (type: unknown, group: Element): readonly Point[] => {
  const [kind, middleOf] = type === "scatter" ? (["circle", middleOfDot] as const) : (["path", middleOfRim] as const)
  return Array.from(withDescendants(group))
    .filter(({ localName }) => localName === kind)
    .flatMap((mark) => middleOf(mark).map((point) => transformBox(matrixOf(mark), { ...point, width: 0, height: 0 })))
}

export const distanceTo = (text: Element, mark: Point): number => {
  const { x, y } = placeOf(text)
  return Math.hypot(x - mark.x, y - mark.y)
}
