import type { Element } from "@xmldom/xmldom"
import { withAncestors } from "../../runtime/svg/SvgDocument.ts"
import { numbersIn } from "./SvgPage.ts"

/** An affine transformation in the order of SVG's `matrix(a b c d e f)`. */
export type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number]

export const identity: Matrix = [1, 0, 0, 1, 0, 0]

export const multiply = (outer: Matrix, inner: Matrix): Matrix => {
  const [a, b, c, d, e, f] = outer
  const [g, h, i, j, k, l] = inner
  return [a * g + c * h, b * g + d * h, a * i + c * j, b * i + d * j, a * k + c * l + e, b * k + d * l + f]
}

const radians = (degrees: number) => (degrees * Math.PI) / 180
const rotation = (angle: number): Matrix => {
  const [cos, sin] = [Math.cos(radians(angle)), Math.sin(radians(angle))]
  return [cos, sin, -sin, cos, 0, 0]
}
const around = (x: number, y: number, matrix: Matrix) =>
  multiply(multiply([1, 0, 0, 1, x, y], matrix), [1, 0, 0, 1, -x, -y])

const functions: Readonly<Record<string, (values: readonly number[]) => Matrix>> = {
  translate: ([x = 0, y = 0]) => [1, 0, 0, 1, x, y],
  scale: ([x = 1, y = x]) => [x, 0, 0, y, 0, 0],
  rotate: ([angle = 0, x = 0, y = 0]) => around(x, y, rotation(angle)),
  skewX: ([angle = 0]) => [1, 0, Math.tan(radians(angle)), 1, 0, 0],
  skewY: ([angle = 0]) => [1, Math.tan(radians(angle)), 0, 1, 0, 0],
  matrix: ([a = 1, b = 0, c = 0, d = 1, e = 0, f = 0]) => [a, b, c, d, e, f],
}

/** A word is looked at once, and not again from each of its letters. */
const term = /(?<![A-Za-z])([A-Za-z]+)\s*\(([^()]*)\)/g

/** What a `transform` attribute says. A term that browsers wouldn't understand moves nothing. */
const parseTransform = (transform: string): Matrix =>
  [...transform.matchAll(term)].reduce<Matrix>((sum, [, name = "", written = ""]) => {
    const values = numbersIn(written)
    const known = Object.hasOwn(functions, name) && values.every(Number.isFinite)
    return known ? multiply(sum, functions[name]!(values)) : sum
  }, identity)

/** From an element's own coordinates to those of the page. */
export const matrixOf = (element: Element): Matrix =>
  Array.from(withAncestors(element), (each) => parseTransform(each.getAttribute("transform") ?? "")).reduce(
    (inner, outer) => multiply(outer, inner),
  )

/** The step that the transformed side has to take so that it looks like this one. Nothing moves what has no extent. */
export const stepInside = ([a, b, c, d]: Matrix, dx: number, dy: number): readonly [number, number] => {
  const area = a * d - b * c
  return area === 0 ? [dx, dy] : [(d * dx - c * dy) / area, (a * dy - b * dx) / area]
}

/** Nobody sees less than a thousandth of a pixel. */
export const tidy = (value: number): number => Math.round(value * 1000) / 1000

export interface Point {
  readonly x: number
  readonly y: number
}

export interface Box extends Point {
  readonly width: number
  readonly height: number
}

export const distance = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y)

/** The first of those that are the least away. */
export const nearest = <Item>(items: readonly Item[], distanceTo: (item: Item) => number): Item | undefined => {
  const measured = items.map((item) => ({ item, distance: distanceTo(item) }))
  return measured.toSorted((one, other) => one.distance - other.distance)[0]?.item
}

export const transformPoint = ([a, b, c, d, e, f]: Matrix, { x, y }: Point): Point => ({
  x: a * x + c * y + e,
  y: b * x + d * y + f,
})

/** The upright box around a transformed one. */
export const transformBox = (matrix: Matrix, { x, y, width, height }: Box): Box => {
  const [right, bottom] = [x + width, y + height]
  const corners = [
    { x, y },
    { x: right, y },
    { x, y: bottom },
    { x: right, y: bottom },
  ]
  return joinBoxes(corners.map((corner) => ({ ...transformPoint(matrix, corner), width: 0, height: 0 })))
}

export const joinBoxes = (boxes: readonly Box[]): Box => {
  const [left, top] = [Math.min(...boxes.map(({ x }) => x)), Math.min(...boxes.map(({ y }) => y))]
  const right = Math.max(...boxes.map(({ x, width }) => x + width))
  const bottom = Math.max(...boxes.map(({ y, height }) => y + height))
  return { x: left, y: top, width: right - left, height: bottom - top }
}
