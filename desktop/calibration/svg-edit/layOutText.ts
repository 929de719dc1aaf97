import type { Element } from "@xmldom/xmldom"
import type { TextWidths } from "../../runtime/svg/TextWidths.ts"
import { type Box, joinBoxes } from "./Matrix.ts"
import { inherited } from "./SvgPage.ts"
import { closestText, isInside, readLines, shownTexts, sizeIn, type TextLine } from "./textLines.ts"

const LINE_HEIGHT = 1.2

const anchors: Readonly<Record<string, number>> = { middle: 0.5, end: 1 }

/** The box of a `text`, or of a `tspan` within its text, before any transformation. */
export const layOutText = (element: Element, widths: TextWidths): Box => {
  const text = closestText(element)
  const lines = readLines(text)
  const measured = lines.map((line) => runsOf(line, widths))
  const longest = Math.max(...measured.map((runs) => sum(runs)))
  const known = isPlain(text, lines) ? Number(text.getAttribute("data-vantelo-width")) : 0
  const scale = known > 0 && longest > 0 ? known / longest : 1
  const boxes = lines.flatMap((line, index) => lineBox(element, line, measured[index]!, scale))
  return boxes.length > 0 ? joinBoxes(boxes) : emptyBox(element, lines)
}

/** Whether the text has one look, as who measured it has taken for granted. */
const isPlain = (text: Element, lines: readonly TextLine[]): boolean =>
  inherited(text, "letter-spacing") === undefined &&
  lines.every(({ nodes }) => nodes.filter(({ data }) => data.trim() !== "").length <= 1)

const sum = (numbers: readonly number[]) => numbers.reduce((total, value) => total + value, 0)

const runsOf = ({ nodes }: TextLine, widths: TextWidths): readonly number[] =>
  shownTexts(nodes).map((words, index) => widthOfWords(words, nodes[index]!.parentNode as Element, widths))

export const widthOfLine = (line: TextLine, widths: TextWidths): number => sum(runsOf(line, widths))

/** In the look of the element. */
export const widthOfWords = (words: string, element: Element, widths: TextWidths): number => {
  const spacing = Number.parseFloat(inherited(element, "letter-spacing") ?? "") || 0
  const width = widths.of(words, {
    families: inherited(element, "font-family") ?? "",
    size: sizeIn(element),
    bold: /bold|[6-9]00/.test(inherited(element, "font-weight") ?? ""),
  })
  return width + spacing * Array.from(words).length
}

/** The part of a line that belongs to the element. */
const lineBox = (element: Element, line: TextLine, runs: readonly number[], scale: number): readonly Box[] => {
  const own = line.nodes.map((node) => isInside(element, node))
  const first = own.indexOf(true)
  if (first === -1) return []
  const anchor = anchors[inherited(line.owner, "text-anchor") ?? ""] ?? 0
  const begin = line.x - anchor * sum(runs) * scale + sum(runs.slice(0, first)) * scale
  const width = sum(runs.slice(first, own.lastIndexOf(true) + 1)) * scale
  const sizes = line.nodes.flatMap(({ data, parentNode }, index) =>
    own[index] && data.trim() !== "" ? [sizeIn(parentNode as Element)] : [],
  )
  const size = sizes.length > 0 ? Math.max(...sizes) : sizeIn(element)
  return [{ x: begin, y: line.y - size, width: Math.max(width, size), height: size * LINE_HEIGHT }]
}

/** Somewhere to click, where words were and others may come. */
const emptyBox = (element: Element, lines: readonly TextLine[]): Box => {
  const size = sizeIn(element)
  const { x, y } = lines.find(({ owner }) => owner === element) ?? lines[0]!
  return { x, y: y - size, width: size, height: size * LINE_HEIGHT }
}
