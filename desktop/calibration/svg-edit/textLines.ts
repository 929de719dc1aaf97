/** The lines of a text: each begins where a `tspan` gives it a place of its own, and holds its runs with their looks. */
import type { Element, Node, Text } from "@xmldom/xmldom"
import { childrenOf, withDescendants, withAncestors } from "../../runtime/svg/SvgDocument.ts"
import { tidy } from "./Matrix.ts"
import { inherited, numberAttribute } from "./SvgPage.ts"

export interface TextLine {
  /** Where the baseline begins, or has its middle or end, as the text's anchor says. */
  readonly x: number
  readonly y: number
  /** The element that gives the line its place. */
  readonly owner: Element
  readonly nodes: readonly Text[]
}

export const isText = (node: Node): node is Text => node.nodeType === 3 || node.nodeType === 4
const isElement = (node: Node): node is Element => node.nodeType === 1

/** Blanks between the tags of two lines are no part of either. */
export const isIndent = ({ data }: Text) => /^\s+$/.test(data)

/** Where words may come in an element that has none: in the look of those that were there, and not raised as a part was. */
export const emptyText = (element: Element): Text => {
  const run = childrenOf(element).find((child) => !child.hasAttribute("dy"))
  if (run) return emptyText(run)
  const text = Array.from(element.childNodes).find(isText) ?? element.ownerDocument!.createTextNode("")
  // Blanks alone would count as an indent, and belong to no line.
  text.data = ""
  element.appendChild(text)
  return text
}

export type LineEnd = "start" | "middle" | "end"

/** What of a line stands at its place, seen from the left: a text that is read from the right starts there. */
export const anchorOf = (line: Element): LineEnd => {
  const anchor = inherited(line, "text-anchor")
  if (anchor === "middle") return anchor
  return (anchor === "end") === (inherited(line, "direction") === "rtl") ? "start" : "end"
}

const placeOf = (element: Element, name: string): number | undefined => {
  const value = Number.parseFloat(element.getAttribute(name) ?? "")
  return Number.isFinite(value) ? value : undefined
}

/** In font sizes. Farther off its line than the 2 of H₂O nothing belongs to it any more. */
const farthestRaised = 0.75

const usualSize = "32"

export const sizeIn = (element: Element) => Number(inherited(element, "font-size") ?? usualSize)

export const mainSizeOf = (text: Element) => Number(mainLook(text, "font-size") ?? usualSize)

/** All that is written in an element, in its order. */
export const textsIn = (element: Element): readonly Text[] =>
  Array.from(element.childNodes).flatMap((node) => {
    if (isText(node)) return [node]
    return isElement(node) ? textsIn(node) : []
  })

/** In which size a text begins: its lines may have one of their own. */
export const sizeOf = (text: Element) => {
  const first = textsIn(text).find((node) => !isIndent(node))
  return sizeIn((first?.parentNode as Element | undefined) ?? text)
}

export const readLines = (text: Element): readonly TextLine[] => {
  const lines: (TextLine & { nodes: Text[] })[] = []
  let baseline = (placeOf(text, "y") ?? 0) + (placeOf(text, "dy") ?? 0)
  const begin = (owner: Element, x: number, y: number) => {
    if (lines.at(-1)?.nodes.length === 0) lines.pop()
    lines.push({ x, y, owner, nodes: [] })
  }
  const visit = (element: Element) => {
    for (const node of Array.from(element.childNodes)) {
      const line = lines.at(-1)!
      if (isText(node) && (line.nodes.length > 0 || !isIndent(node))) line.nodes.push(node)
      if (!isElement(node)) continue
      const [x, y, dy = 0] = ["x", "y", "dy"].map((name) => placeOf(node, name))
      baseline = (y ?? baseline) + dy
      const isApart = Math.abs(baseline - line.y) > farthestRaised * sizeIn(line.owner)
      const isLine = x !== undefined || y !== undefined || isApart
      if (isLine) begin(node, x ?? line.x, baseline)
      // An empty line counts: others stand around it.
      if (isLine && !node.textContent?.trim()) lines.at(-1)!.nodes.push(emptyText(node))
      else visit(node)
    }
  }
  begin(text, placeOf(text, "x") ?? 0, baseline)
  visit(text)
  if (lines.length > 1 && lines.at(-1)!.nodes.length === 0) lines.pop()
  return lines
}

/**
 * What is seen of each text of a line: blanks count once, and not at its ends. Others than the plain ones are signs, which
 * hold a number together or are as wide as a Chinese one.
 */
export const shownTexts = (nodes: readonly Text[]): readonly string[] => {
  let before = " "
  const shown = nodes.map(({ data }) => {
    const words = data.replaceAll(/[ \t\r\n]+/g, " ")
    const seen = before.endsWith(" ") ? words.replace(/^ /, "") : words
    before = seen || before
    return seen
  })
  const last = shown.findLastIndex((words) => words !== "")
  return shown.map((words, index) => (index === last ? words.replace(/ $/, "") : words))
}

export const lineText = ({ nodes }: Pick<TextLine, "nodes">): string => shownTexts(nodes).join("")

/** Moves a text with all of its lines. */
export const shiftText = (text: Element, name: "x" | "y", way: number): void => {
  for (const part of withDescendants(text)) {
    if (part.hasAttribute(name)) part.setAttribute(name, String(tidy(numberAttribute(part, name) + way)))
  }
}

export const closestText = (element: Element): Element =>
  [...withAncestors(element)].find(({ localName }) => localName === "text") ?? element

/** The child of the text in which the node lies. */
export const partOf = (text: Element, node: Node): Node => {
  let part = node
  while (part.parentNode && part.parentNode !== text) part = part.parentNode
  return part
}

/** How the words look that don't stand out: as the element says or, where each has a look of its own, as most do. */
export const mainLook = (element: Element, name: string): string | undefined => {
  const ownLooks = new Map<string, number>()
  for (const { data, parentNode } of readLines(closestText(element)).flatMap(({ nodes }) => nodes)) {
    const part = parentNode as Element
    const words = data.trim().length
    if (words === 0 || ![...withAncestors(part)].includes(element)) continue
    const look = inherited(part, name, element)
    if (look === undefined) return inherited(element, name)
    ownLooks.set(look, (ownLooks.get(look) ?? 0) + words)
  }
  const [most] = [...ownLooks].toSorted(([, one], [, other]) => other - one)
  return most?.[0] ?? inherited(element, name)
}
