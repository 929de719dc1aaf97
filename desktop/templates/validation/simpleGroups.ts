import type { Element } from "@xmldom/xmldom"
import { childrenOf, withDescendants } from "../../runtime/svg/SvgDocument.ts"

/** Gives a group in the root its bounds, or puts its only element in its place. Answers whether it could. */
export const settleGroup = (group: Element): boolean => {
  if (flattenSimpleGroup(group)) return true
  const bounds = simpleGroupBounds(group)
  if (!bounds) return false
  const { left, top, right, bottom } = bounds
  const numbers = [left, top, right - left, bottom - top].map((number) => Math.round(number * 100) / 100)
  group.setAttribute("data-pptx-bounds", numbers.join(" "))
  return true
}

const flattenSimpleGroup = (group: Element): boolean => {
  const [child, ...others] = childrenOf(group)
  const isPlain = Array.from(group.attributes).every(({ name }) => name === "id")
  const hasWords = Array.from(group.childNodes).some((node) => node.nodeType === 3 && node.nodeValue?.trim())
  if (!child || others.length > 0 || !isPlain || hasWords) return false
  if (child.hasAttribute("transform") || child.hasAttribute("id")) return false
  child.setAttribute("id", group.getAttribute("id") ?? "")
  group.parentNode?.replaceChild(child, group)
  return true
}

interface Box {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

const silent = ["g", "title", "desc", "metadata"]

/** Nothing for a group with paths and texts, whose sizes nobody here knows. */
const simpleGroupBounds = (group: Element): Box | undefined => {
  const elements = [...withDescendants(group)]
  if (elements.some((each) => each.hasAttribute("transform"))) return undefined
  const boxes = elements.filter(({ localName }) => !silent.includes(localName ?? "")).map(simpleShapeBounds)
  const known = boxes.filter((box) => box !== undefined)
  if (known.length === 0 || known.length < boxes.length) return undefined
  return known.reduce((one, other) => ({
    left: Math.min(one.left, other.left),
    top: Math.min(one.top, other.top),
    right: Math.max(one.right, other.right),
    bottom: Math.max(one.bottom, other.bottom),
  }))
}

const simpleShapeBounds = (element: Element): Box | undefined => {
  const number = (name: string) => Number(element.getAttribute(name) ?? 0)
  const around = (x: number, y: number, rx: number, ry: number) => boxOf(x - rx, y - ry, 2 * rx, 2 * ry)
  const shapes: Readonly<Record<string, () => Box | undefined>> = {
    circle: () => around(number("cx"), number("cy"), number("r"), number("r")),
    ellipse: () => around(number("cx"), number("cy"), number("rx"), number("ry")),
    rect: () => boxOf(number("x"), number("y"), number("width"), number("height")),
    image: () => boxOf(number("x"), number("y"), number("width"), number("height")),
  }
  return shapes[element.localName ?? ""]?.()
}

const boxOf = (left: number, top: number, width: number, height: number): Box | undefined => {
  const box = { left, top, right: left + width, bottom: top + height }
  return Object.values(box).every(Number.isFinite) ? box : undefined
}
