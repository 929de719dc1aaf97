/**
 * What people type, and what the deck makes of it: a line that goes on because the one above is full is no line of its own.
 * The skill pack reads pages by the same rules.
 */
import type { Element } from "@xmldom/xmldom"
import { withAncestors } from "../../runtime/svg/SvgDocument.ts"
import { lineText, readLines, sizeOf, type TextLine } from "./textLines.ts"

/** Marks where the deck begins a paragraph: its lines flow when somebody edits it there. */
export const paragraphMark = "data-paragraph-line-break"
/** Marks a line that somebody has begun within a headline, which stays one paragraph: two would be two titles. */
export const breakMark = "data-vantelo-line-break"

const listMark = /^(?:[•▪‣◦⁃●○■□◆▶►➤✓✔→·・]\s*|[-–—*]\s+|\d{1,2}[.)]\s+|\d{1,2}[、．）]\s*)(?=\S)/

/** The mark with which an item of a list begins, and the blanks behind it. */
export const listMarkOf = (words: string): string => listMark.exec(words)?.[0] ?? ""

const east =
  /[\u1100-\u11ff\u2e80-\ua4cf\ua960-\ua97f\uac00-\ud7ff\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6“”‘’…—]/
const letter = /\p{L}/u

/** What stands between two lines of one paragraph: Chinese is written without blanks, and a hyphen joins already. */
export const joint = (above: string, below: string): string => {
  const [last = "", first = ""] = [above.at(-1), below[0]]
  if (last === "" || first === "" || /\s/.test(last + first)) return ""
  if (last === "-" && letter.test(above.at(-2) ?? "") && letter.test(first)) return ""
  return east.test(last) && east.test(first) ? "" : " "
}

export interface Paragraph {
  readonly lines: readonly TextLine[]
  readonly words: string
}

const sentenceEnd = /[.!?。！？…:：；”"）)]$/

/** Whether a sentence goes on from one line to the next, as far as the words show it. */
const readsOn = (above: string, below: string): boolean | undefined => {
  if (/^\p{Ll}/u.test(below) || /[,，、-]$|(?:^|\s)[a-z]{1,3}$/.test(above)) return true
  return sentenceEnd.test(above) || east.test(above.slice(-1) + below[0]) ? undefined : false
}

/** In pixels. Lines of one paragraph stand evenly. */
const uneven = 0.75

/** Whether lines that nobody has marked are running text, and no list. */
const isRunningText = (set: readonly TextLine[]): boolean => {
  const steps = set.slice(1).map(({ y }, index) => y - set[index]!.y)
  if (Math.max(...steps) - Math.min(...steps) > uneven) return false
  const lines = set.map(lineText)
  const signs = lines.slice(1).flatMap((line, index) => readsOn(lines[index]!, line) ?? [])
  if (signs.length > 0) return 2 * signs.filter(Boolean).length >= signs.length
  const open = lines.slice(0, -1).filter((line) => !sentenceEnd.test(line)).length
  const longest = Math.max(...lines.map(({ length }) => length))
  return sentenceEnd.test(lines.at(-1) ?? "") && 2 * open >= lines.length - 1 && longest >= 12
}

/** Whether each line begins what somebody has typed. */
const beginnings = (lines: readonly TextLine[]): readonly boolean[] => {
  const words = lines.map(lineText)
  const isMarked = lines.some(({ owner }) => owner.hasAttribute(paragraphMark))
  const flows = isMarked || words.some((line) => listMarkOf(line)) || isRunningText(lines)
  return lines.map(({ owner }, index) => {
    const isEmpty = words[index] === "" || words[index - 1] === ""
    const isTyped = owner.hasAttribute(paragraphMark) || owner.hasAttribute(breakMark)
    return index === 0 || !flows || isTyped || isEmpty || listMarkOf(words[index]!) !== ""
  })
}

const paragraphOf = (lines: readonly TextLine[]): Paragraph => ({
  lines,
  words: lines.map(lineText).reduce((above, below) => above + joint(above, below) + below),
})

export const readParagraphs = (text: Element): readonly Paragraph[] => {
  const lines = readLines(text)
  const begins = beginnings(lines)
  const starts = lines.flatMap((_, index) => (begins[index] ? [index] : []))
  return starts.map((start, index) => paragraphOf(lines.slice(start, starts[index + 1])))
}

/** The words as somebody would type them. */
export const typedText = (text: Element): string =>
  readParagraphs(text)
    .map(({ words }) => words)
    .join("\n")

/** In pixels. From this size on the skill pack takes text for a headline, and leaves its lines as they are. */
const largeText = 32

export const isHeadline = (text: Element): boolean =>
  sizeOf(text) >= largeText ||
  [...withAncestors(text)].some((each) => /^(?:ctrT|t)itle$/.test(each.getAttribute("data-pptx-placeholder") ?? ""))

/** Tells the deck which lines flow. What somebody begins within a headline is a line of it, and no second headline. */
export const markParagraphs = (paragraphs: readonly (readonly Element[])[], isOne: boolean): void => {
  const [only, ...more] = paragraphs.flat()
  if (more.length === 0) return
  for (const [first, ...further] of paragraphs) {
    if (!first!.hasAttribute(paragraphMark))
      first!.setAttribute(isOne && first !== only ? breakMark : paragraphMark, "")
    for (const line of further) for (const mark of [paragraphMark, breakMark]) line.removeAttribute(mark)
  }
}
