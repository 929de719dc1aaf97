import { sharedEnd, sharedStart } from "./changesBetween.ts"
import { joint, listMarkOf, type Paragraph } from "./paragraphs.ts"
import { lineText } from "./textLines.ts"

const east = "\\u2e80-\\uffe6"
const opening = "（【《「『“‘([{"
const closing = "，。、；：！？）】》」』”’％,.;:!?)]}%…"
const escaped = (signs: string) => signs.replaceAll(/[[\]()\\]/g, "\\$&")

/** What is never parted: a word or a single Chinese character, with its signs. */
const unit = new RegExp(`[${escaped(opening)}]*(?:[^\\s\\-${east}]+-?|\\S)[${escaped(closing)}]*`, "gu")

/** The beginning of a line that is never parted. */
export const firstUnit = (words: string): string => words.slice(0, possibleBreaks(words)[0]).trimEnd()

/** Where a line of these words may end, as the places where the next one begins. */
const possibleBreaks = (words: string): readonly number[] =>
  [...words.matchAll(unit)].flatMap(({ index }) => {
    const above = words.slice(0, index).trimEnd()
    const below = words.slice(index)
    // Whoever joins the lines again has to find the same words, and no item that nobody has written.
    const isReversible = above !== "" && joint(above, below) === words.slice(above.length, index)
    return isReversible && listMarkOf(below) === "" ? [index] : []
  })

interface Room {
  /** Between two places of the words. */
  readonly widthBetween: (from: number, to: number) => number
  /** For a line, counted from 0. */
  readonly room: (line: number) => number
}

/** Fills each line as far as it goes. A word that is longer than its line stays whole. */
export const fullLines = (words: string, { widthBetween, room }: Room): readonly number[] => {
  const breaks: number[] = []
  const places = possibleBreaks(words)
  for (const [index, place] of places.entries()) {
    const start = breaks.at(-1) ?? 0
    const end = words.slice(0, places[index + 1]).trimEnd().length
    if (widthBetween(start, end) > room(breaks.length)) breaks.push(place)
  }
  return breaks
}

/** Whether every line has room when the words end them at these places. */
export const fit = (words: string, breaks: readonly number[], { widthBetween, room }: Room): boolean =>
  [0, ...breaks].every((start, line) => {
    const end = words.slice(0, breaks[line]).trimEnd().length
    return widthBetween(start, end) <= room(line)
  })

/** Where the lines of a paragraph ended before, as far as the words around are still there. */
export const keptBreaks = ({ lines, words: before }: Paragraph, words: string): readonly number[] => {
  const most = Math.min(before.length, words.length)
  const start = sharedStart(before, words, most)
  const end = before.length - sharedEnd(before, words, most - start)
  const possible = possibleBreaks(words)
  let reached = 0
  return lines.slice(1).flatMap((line) => {
    reached = before.indexOf(lineText(line), reached + 1)
    const place = reached <= start ? reached : reached + words.length - before.length
    return (reached <= start || reached >= end) && possible.includes(place) ? [place] : []
  })
}
