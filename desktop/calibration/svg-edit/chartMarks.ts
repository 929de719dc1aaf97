/** The slices of a drawn pie and the dots of a scatter chart: where numbers are equal, a label tells that of the nearest one. */
import type { Element } from "@xmldom/xmldom"
import { isRound, type Json, type Place } from "./dataPlaces.ts"
import { matrixOf, type Point, transformPoint } from "./Matrix.ts"
import { elementsIn, numberAttribute, numbersIn } from "./SvgPage.ts"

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

/** Of the numbers, in whose order authors draw them; none if there are more or fewer. */
export const marksOf = (group: Element, data: Json, numbers: readonly Place[]): ReadonlyMap<Place, Point> => {
  const isScatter = data["type"] === "scatter"
  const marks = elementsIn(group, isScatter ? "circle" : "path").flatMap((mark) =>
    (isScatter ? middleOfDot(mark) : middleOfRim(mark)).map((point) => transformPoint(matrixOf(mark), point)),
  )
  // A pie has no slice for nothing.
  const shown = numbers.filter(({ value }) => !isRound(data) || Number(value) > 0)
  return new Map(marks.length === shown.length ? shown.map((number, index) => [number, marks[index]!]) : [])
}
