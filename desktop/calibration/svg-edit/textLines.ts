/** The lines of a text: each begins where a `tspan` gives it a place of its own, and holds its runs with their looks. */
import type { Element, Node, Text } from "@xmldom/xmldom"
import { inherited } from "./SvgPage.ts"

export interface TextLine {
  /** Where the baseline begins, or has its middle or end, as the text's anchor says. */
  readonly x: number
  readonly y: number
  /** The element that gives the line its place. */
  readonly owner: Element
  readonly nodes: readonly Text[]
}

const isText = (node: Node): node is Text => node.nodeType === 3 || node.nodeType === 4
const isElement = (node: Node): node is Element => node.nodeType === 1

/** Blanks between the tags of two lines are no part of either. */
const isIndent = ({ data }: Text) => /^\s+$/.test(data)

const placeOf = (element: Element, name: string): number | undefined => {
  const value = Number.parseFloat(element.getAttribute(name) ?? "")
  return Number.isFinite(value) ? value : undefined
}

export const readLines = (text: Element): readonly TextLine[] => {
  const lines: (TextLine & { nodes: Text[] })[] = []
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
      if (x !== undefined || y !== undefined || dy !== 0) begin(node, x ?? line.x, (y ?? line.y) + dy)
      visit(node)
    }
  }
  begin(text, placeOf(text, "x") ?? 0, (placeOf(text, "y") ?? 0) + (placeOf(text, "dy") ?? 0))
  visit(text)
  if (lines.length > 1 && lines.at(-1)!.nodes.length === 0) lines.pop()
  return lines
}

/** As it is drawn: blanks count once, and not at the ends. */
export const lineText = ({ nodes }: Pick<TextLine, "nodes">): string =>
  nodes
    .map(({ data }) => data)
    .join("")
    .replaceAll(/\s+/g, " ")
    .trim()

export const closestText = (element: Element): Element => {
  let text = element
  while (text.localName !== "text" && text.parentNode && isElement(text.parentNode)) text = text.parentNode
  return text
}

export const isInside = (element: Element, node: Node | null): boolean => {
  for (let each = node; each; each = each.parentNode) if (each === element) return true
  return false
}

/** Writes the words of a `text` or `tspan`, a line for each line. What stays the same keeps its look. */
export const writeText = (element: Element, value: string): void => {
  const text = closestText(element)
  if (!readLines(text).some(({ nodes }) => nodes.some((node) => isInside(element, node)))) {
    element.appendChild(element.ownerDocument!.createTextNode(""))
  }
  const lines = readLines(text)
  const own = lines.filter(({ nodes }) => nodes.some((node) => isInside(element, node)))
  const fillsLines = own.every(({ nodes }) => nodes.every((node) => isIndent(node) || isInside(element, node)))
  if (fillsLines) return writeLines(text, lines, own, value.split("\n"))
  const nodes = own.flatMap((line) => line.nodes.filter((node) => isInside(element, node)))
  writeRuns(nodes, value.replaceAll("\n", " "))
}

const sharedStart = <Item>(one: ArrayLike<Item>, other: ArrayLike<Item>, most: number): number => {
  let length = 0
  while (length < most && one[length] === other[length]) length++
  return length
}

const sharedEnd = <Item>(one: ArrayLike<Item>, other: ArrayLike<Item>, most: number): number => {
  let length = 0
  while (length < most && one[one.length - 1 - length] === other[other.length - 1 - length]) length++
  return length
}

const writeLines = (text: Element, lines: readonly TextLine[], own: readonly TextLine[], values: readonly string[]) => {
  const before = own.map(lineText)
  const most = Math.min(before.length, values.length)
  const same = sharedStart(before, values, most)
  const sameAtEnd = sharedEnd(before, values, most - same)
  // A new line needs one to follow, so at least one line always counts as changed.
  const start = same + sameAtEnd === before.length ? Math.max(same - 1, 0) : same
  const end = Math.min(sameAtEnd, before.length - start - 1)
  const changed = own.slice(start, own.length - end)
  const wanted = values.slice(start, values.length - end)
  const kept = changed.slice(0, wanted.length)
  for (const [index, line] of kept.entries()) writeRuns(line.nodes, wanted[index]!)
  if (changed.length === wanted.length) return
  for (const line of changed.slice(wanted.length)) removeNodes(text, line.nodes)
  const extra = wanted.slice(changed.length)
  const added = extra.length > 0 ? addLines(text, kept.at(-1)!, extra) : []
  const first = lines.indexOf(changed[0]!)
  arrange(lines, [...lines.slice(0, first + kept.length), ...added, ...lines.slice(first + changed.length)])
}

const addLines = (text: Element, previous: TextLine, values: readonly string[]): readonly TextLine[] => {
  const document = text.ownerDocument!
  const isParagraphed = Array.from(text.getElementsByTagName("*")).some((part) => part.hasAttribute(paragraph))
  let after: Node = previous.nodes.at(-1)!
  while (after.parentNode !== text) after = after.parentNode!
  return values.map((value) => {
    const isSpan = previous.owner !== text
    const owner = isSpan
      ? (previous.owner.cloneNode(false) as Element)
      : document.createElementNS(text.namespaceURI, "tspan")
    owner.removeAttribute("id")
    if (isParagraphed) owner.setAttribute(paragraph, "")
    const node = document.createTextNode(value)
    owner.appendChild(node)
    text.insertBefore(owner, after.nextSibling)
    after = owner
    return { x: previous.x, y: previous.y, owner, nodes: [node] }
  })
}

/** Marks where the deck begins a paragraph: its lines flow when somebody edits it there. */
const paragraph = "data-paragraph-line-break"

const lineHeight = (lines: readonly TextLine[]): number => {
  const [first, second] = lines
  if (second) return second.y - first!.y
  return Number.parseFloat(inherited(first!.owner, "font-size") ?? "32") * 1.2
}

/** Lets the lines follow each other at their old distances. */
const arrange = (before: readonly TextLine[], after: readonly TextLine[]) => {
  const usual = lineHeight(before)
  let y = before[0]!.y
  for (const [index, line] of after.entries()) {
    const old = before.indexOf(line)
    if (index > 0) y += old > 0 ? line.y - before[old - 1]!.y : usual
    line.owner.removeAttribute("dy")
    line.owner.setAttribute("x", String(line.x))
    line.owner.setAttribute("y", String(Math.round(y * 1000) / 1000))
  }
}

const removeNodes = (text: Element, nodes: readonly Node[]) => {
  for (const node of nodes) {
    let part = node
    while (part.parentNode !== text && part.parentNode?.childNodes.length === 1) part = part.parentNode
    part.parentNode?.removeChild(part)
  }
}

/** Replaces only what differs, so that a bold number stays bold when the words beside it change. */
const writeRuns = (nodes: readonly Text[], value: string) => {
  const shown = nodes.map(({ data }) => data.replaceAll(/\s+/g, " "))
  shown[0] = shown[0]!.trimStart()
  shown[shown.length - 1] = shown.at(-1)!.trimEnd()
  const before = shown.join("")
  if (before === value) return
  const most = Math.min(before.length, value.length)
  const start = sharedStart(before, value, most)
  const end = sharedEnd(before, value, most - start)
  const inserted = value.slice(start, value.length - end)
  const last = before.length - end
  const ends = shown.map((_, index) => shown.slice(0, index + 1).join("").length)
  // Words typed between two runs continue the first; words that take the place of others get their look.
  const target = ends.findIndex((reach) => (last > start ? reach > start : reach >= start))
  for (const [index, node] of nodes.entries()) {
    const from = ends[index]! - shown[index]!.length
    const left = shown[index]!.slice(0, Math.max(0, start - from))
    const right = shown[index]!.slice(Math.max(0, last - from))
    const text = left + (index === target ? inserted : "") + right
    if (text !== shown[index]) node.data = text
  }
}
