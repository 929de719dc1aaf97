/** Each module of a page declares its box, in the measures of the page: the deck puts its chart or table there. */
import type { Element } from "@xmldom/xmldom"
import { withDescendants, withAncestors } from "../../runtime/svg/SvgDocument.ts"
import { type Box, tidy } from "./Matrix.ts"
import { isNativeGroup } from "./nativeData.ts"
import { numbersIn, readCanvas } from "./SvgPage.ts"

const attribute = "data-pptx-bounds"

export const declaresBounds = (element: Element): boolean => Boolean(element.getAttribute(attribute))

/** Nothing if the element declares none, or no box. */
export const readBounds = (element: Element): Box | undefined => {
  const numbers = numbersIn(element.getAttribute(attribute) ?? "")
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

/**
 * A module becomes as high as what is in it, as far as the page reaches. Its width says where lines end, and outlives the one
 * long address that somebody has pasted. A chart is as large as before, whatever its labels say.
 */
export const coverInBounds = (element: Element, { y, height }: Box): void => {
  const canvas = readCanvas(element.ownerDocument!.documentElement!)
  for (const each of withAncestors(element.parentNode as Element)) {
    if (isNativeGroup(each)) return
    const bounds = readBounds(each)
    if (!bounds) continue
    const top = Math.max(0, Math.min(bounds.y, Math.floor(y)))
    const bottom = Math.min(canvas.height, Math.max(bounds.y + bounds.height, Math.ceil(y + height)))
    writeBounds(each, { ...bounds, y: top, height: bottom - top })
  }
}

const shift = (start: number, size: number, step: number, most: number): readonly [start: number, size: number] => {
  const begin = Math.max(0, start + step)
  return [tidy(begin), tidy(Math.min(most, start + size + step) - begin)]
}
