/**
 * Puts words into a text and ends its lines where they are full, as the deck will: for people who type and for the agent.
 * Paragraphs in which nothing changes stay as their author has set them.
 */
import type { Element } from "@xmldom/xmldom"
import type { TextWidths } from "../../runtime/svg/TextWidths.ts"
import { separator, sharedEnd, sharedStart } from "./changesBetween.ts"
import { widthOfLine, widthOfWords } from "./layOutText.ts"
import { firstUnit, fit, fullLines, keptBreaks } from "./lineBreaks.ts"
import { joinLines, lineLike, separateLines, splitAt, splitLine } from "./lineElements.ts"
import { arrangeLines, type LineMeasures, measureLines } from "./lineMeasures.ts"
import { isHeadline, joint, markParagraphs, type Paragraph, readParagraphs } from "./paragraphs.ts"
import { emptyText, isIndent, readLines, textsIn } from "./textLines.ts"
import type { TextRoom } from "./textRoom.ts"
import { writeRuns } from "./writeRuns.ts"

export interface Room extends TextRoom {
  readonly widths: TextWidths
}

/** The paragraphs as they are to be, and how many of them stay before and behind those that change. */
interface Change {
  readonly wanted: readonly string[]
  readonly start: number
  readonly end: number
  /** How much larger the words have become. */
  readonly factor: number
}

/** Writes into a text, a paragraph for each line. */
export const flowText = (text: Element, value: string, room: Room): void => {
  const known = readParagraphs(text).map(({ words }) => words)
  const wanted = value.split("\n")
  if (known.join("\n") === value) return
  if (wanted.length === 1 && readLines(text).length === 1) {
    writeOn(text, value)
    if (isShort(text, room)) return
  }
  if (!separateLines(text)) return writeOn(text, value)
  const most = Math.min(known.length, wanted.length)
  const start = sharedStart(known, wanted, most)
  setParagraphs(text, { wanted, start, end: sharedEnd(known, wanted, most - start), factor: 1 }, room)
}

/** After words have become larger or smaller, by a factor: their lines stand apart and end accordingly. */
export const flowAgain = (text: Element, factor: number, room: Room): void => {
  const wanted = readParagraphs(text).map(({ words }) => words)
  if (readLines(text).length === 1 && isShort(text, room)) return
  if (separateLines(text)) setParagraphs(text, { wanted, start: 0, end: 0, factor }, room)
}

const isShort = (text: Element, { widths, longest }: Room) => widthOfLine(readLines(text)[0]!, widths) <= longest

/** Puts words into an element as they are, on one line. */
export const writeOn = (element: Element, words: string): void => {
  const texts = textsIn(element)
  // The indent before the first words belongs to no line: what came there would be one more.
  const first = texts.findIndex((text) => !isIndent(text))
  writeRuns(first === -1 ? [emptyText(element)] : texts.slice(first), words.replaceAll("\n", " "))
}

const setParagraphs = (text: Element, change: Change, room: Room) => {
  if (isHeadline(text)) return setLines(text, change, room)
  setLines(text, change, asFilled(readParagraphs(text), change, room))
  // Rather lines that are longer than their author's than words below the card.
  if (readLines(text).at(-1)!.y > room.lowest) setLines(text, { ...change, factor: 1 }, room)
}

const setLines = (text: Element, { wanted, start, end, factor }: Change, room: Room) => {
  const before = readParagraphs(text)
  const measures = measureLines(before, factor, room.widths)
  const [above, below] = [before.slice(0, start), before.slice(before.length - end)]
  const changed = before.slice(start, before.length - end)
  const values = wanted.slice(start, wanted.length - end)
  const written = values.length > 0 ? rewritten(text, { above, changed, below }, values) : []
  if (values.length === 0) for (const line of changed.flatMap(elementsOf)) text.removeChild(line)
  for (const [index, line] of written.entries()) if (changed[index]) measures.follow(line, changed[index])
  const isOne = changed.length === 1 && written.length === 1
  const set = written.map((line) => endLines(line, isOne ? changed[0] : undefined, measures, room))
  const paragraphs = [...above.map(elementsOf), ...set, ...below.map(elementsOf)]
  arrangeLines(paragraphs, measures)
  markParagraphs(paragraphs, isHeadline(text))
}

/** What only changes its place does so with its looks. */
const inOrderOf = (values: readonly string[], paragraphs: readonly Paragraph[]): readonly Paragraph[] => {
  const staying = new Set(values.flatMap((value) => paragraphs.find(({ words }) => words === value) ?? []))
  const next = staying.values()
  return paragraphs.map((paragraph) => (staying.has(paragraph) ? next.next().value! : paragraph))
}

const rewritten = (
  text: Element,
  { above, changed, below }: Readonly<Record<"above" | "changed" | "below", readonly Paragraph[]>>,
  values: readonly string[],
): readonly Element[] => {
  const line =
    changed.length > 0
      ? joinLines(
          inOrderOf(values, changed).map((paragraph) => joinLines(elementsOf(paragraph), joint)),
          () => separator,
        )
      : lineLike(elementsOf((above.at(-1) ?? below[0])!)[0]!)
  if (changed.length === 0) text.insertBefore(line, below[0]?.lines[0]!.owner ?? null)
  writeOn(line, values.join(separator))
  return splitAt(line, separator)
}

/** Lines that were full before tell how long they may be: what stands beside them isn't always seen. */
const asFilled = (paragraphs: readonly Paragraph[], { factor }: Change, room: Room): Room => {
  const full = paragraphs.flatMap(({ lines }) =>
    lines.slice(1).map(({ owner: below }, index) => {
      const { owner: above, x } = lines[index]!
      const words = [above, below].map((line) => line.textContent ?? "")
      const blank = widthOfWords(joint(words[0]!, words[1]!), above, room.widths)
      const width = widthBetween(above, room)(0, Infinity) + widthBetween(below, room)(0, firstUnit(words[1]!).length)
      return x - lines[0]!.x + width + blank
    }),
  )
  return { ...room, longest: Math.min(room.longest, ...full.map((width) => width / factor - 0.01)) }
}

const elementsOf = ({ lines }: Paragraph) => lines.map(({ owner }) => owner)

/** A headline keeps the lines that its author has chosen by their sense, as long as they have room. */
const endLines = (line: Element, old: Paragraph | undefined, measures: LineMeasures, room: Room) => {
  const words = line.textContent ?? ""
  const hang = measures.hangOf(line)
  const space = {
    widthBetween: widthBetween(line, room),
    room: (index: number) => room.longest - (index > 0 ? hang : 0),
  }
  const kept = old && isHeadline(line) ? keptBreaks(old, words) : []
  const breaks = kept.length > 0 && fit(words, kept, space) ? kept : fullLines(words, space)
  const further = breaks.toReversed().map((place) => splitLine(line, place))
  for (const each of further) each.setAttribute("x", String(Number(line.getAttribute("x")) + hang))
  return [line, ...further.toReversed()]
}

/** How much room the words between two places of an element take. */
const widthBetween = (element: Element, { widths }: Room) => {
  const texts = textsIn(element)
  return (from: number, to: number): number => {
    let [width, start] = [0, 0]
    for (const { data, parentNode } of texts) {
      const words = data.slice(Math.max(0, from - start), Math.max(0, to - start))
      width += widthOfWords(words, parentNode as Element, widths)
      start += data.length
    }
    return width
  }
}
