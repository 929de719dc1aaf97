/** Each module of a page declares its box, in the measures of the page: the deck puts its chart or table there. */
import type { Element } from "@xmldom/xmldom"
import { withDescendants } from "../../runtime/svg/SvgDocument.ts"
import type { Box } from "./Matrix.ts"
import { readCanvas } from "./SvgPage.ts"

const attribute = "data-pptx-bounds"

export const declaresBounds = (element: Element): boolean => Boolean(element.getAttribute(attribute))

/** Nothing if the element declares none, or no box. */
export const readBounds = (element: Element): Box | undefined => {
  const numbers = (element.getAttribute(attribute) ?? "")
    .trim()
    .split(/[\s,]+/)
    .map(Number)
  const [x = 0, y = 0, width = 0, height = 0] = numbers
  const isBox = numbers.length === 4 && numbers.every(Number.isFinite) && width > 0 && height > 0
  return isBox ? { x, y, width, height } : undefined
}

export const writeBounds = (element: Element, { x, y, width, height }: Box): void =>
  element.setAttribute(attribute, [x, y, width, height].join(" "))

/** Modules move with what they are in. Bounds end where the page does. */
export const moveBounds = (element: Element, dx: number, dy: number): void => {
  for (const part of withDescendants(element)) {
    const bounds = readBounds(part)
    if (!bounds) continue
    const canvas = readCanvas(element.ownerDocument!.documentElement!)
    const [x, width] = shift(bounds.x, bounds.width, dx, canvas.width)
    const [y, height] = shift(bounds.y, bounds.height, dy, canvas.height)
    if (width > 0 && height > 0) writeBounds(part, { x, y, width, height })
  }
}

const shift = (start: number, size: number, step: number, most: number): readonly [start: number, size: number] => {
  const begin = Math.max(0, start + step)
  return [tidy(begin), tidy(Math.min(most, start + size + step) - begin)]
}

const tidy = (value: number) => Math.round(value * 1000) / 1000
