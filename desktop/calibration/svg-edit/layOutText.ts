import type { Element } from "@xmldom/xmldom"
import type { TextWidths } from "../../runtime/svg/TextWidths.ts"
import { type Box, joinBoxes } from "./Matrix.ts"
import { inherited } from "./SvgPage.ts"
import { anchorOf, readLines, shownTexts, sizeIn, type TextLine } from "./textLines.ts"

/** In font sizes. */
export const lineHeight = 1.2

const anchors = { start: 0, middle: 0.5, end: 1 }

/** The box of a `text` before any transformation. */
export const layOutText = (text: Element, widths: TextWidths): Box => {
  const lines = readLines(text)
  const measured = lines.map((line) => widthOfLine(line, widths))
  const longest = Math.max(...measured)
  const known = isPlain(text, lines) ? Number(text.getAttribute("data-vantelo-width")) : 0
  const scale = known > 0 && longest > 0 ? known / longest : 1
  const boxes = lines.flatMap((line, index) => (line.nodes.length > 0 ? [lineBox(line, measured[index]! * scale)] : []))
  return boxes.length > 0 ? joinBoxes(boxes) : emptyBox(text, lines[0]!)
}

/** Whether the text has one look, as who measured it has taken for granted. */
const isPlain = (text: Element, lines: readonly TextLine[]): boolean =>
  inherited(text, "letter-spacing") === undefined &&
  lines.every(({ nodes }) => nodes.filter(({ data }) => data.trim() !== "").length <= 1)

export const widthOfLine = ({ nodes }: TextLine, widths: TextWidths): number =>
  shownTexts(nodes).reduce(
    (width, words, index) => width + widthOfWords(words, nodes[index]!.parentNode as Element, widths),
    0,
  )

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

const lineBox = ({ x, y, owner, nodes }: TextLine, width: number): Box => {
  const written = nodes.filter(({ data }) => data.trim() !== "")
  const size =
    written.length > 0 ? Math.max(...written.map(({ parentNode }) => sizeIn(parentNode as Element))) : sizeIn(owner)
  return {
    x: x - anchors[anchorOf(owner)] * width,
    y: y - size,
    width: Math.max(width, size),
    height: size * lineHeight,
  }
}

/** Somewhere to click, where words were and others may come. */
const emptyBox = (text: Element, { x, y }: TextLine): Box => {
  const size = sizeIn(text)
  return { x, y: y - size, width: size, height: size * lineHeight }
}
