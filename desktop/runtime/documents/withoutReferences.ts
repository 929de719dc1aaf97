interface Paragraph {
  /** That of a heading, from 1, and 0 for everything else. */
  readonly level: number
  readonly text: string
}

/** What stands above lists of sources. Chinese headings often have blanks in them. */
const names =
  /^[\d. ]*(?:r[eé]f[eé]rences|bibliograph(?:y|ie)|sources|works cited|(?:literatur|quellen)(?:verzeichnis)?|参 *考 *文 *献|المراجع|المصادر) *[:：]?$/iu
/** Sources have years between marks, as in `Springer, 2019.`, which figures as in "Grants (2019): 12 M€" have not. */
const years =
  /(?<!\d)[.,،，．] ?(?:19|20)\d\d[a-z]?(?:[.,:،，．]|;\d)|[(（](?:19|20)\d\d[a-z]?[)）](?:[.,،]|:(?! ?[\p{Sc}\d]))/gu
const LONGEST_SOURCE = 400
/** Fewer take no room, and may be something else. */
const FEWEST_SOURCES = 5

/**
 * What is left of a text without its lists of sources. A list that nothing calls so stays, since milestones, teams and
 * addresses look alike. A text that has little else is about them, and stays as it is.
 */
export const withoutReferences = <Some extends Paragraph>(paragraphs: readonly Some[]): readonly Some[] => {
  const rest: Some[] = []
  let end = 0
  for (const [index, paragraph] of paragraphs.entries()) {
    if (index >= end && names.test(paragraph.text)) end = endOfSources(paragraphs, index)
    if (index >= end) rest.push(paragraph)
  }
  return lengthOf(rest) * 2 < lengthOf(paragraphs) ? paragraphs : rest
}

/** Where the sources end whose heading stands at `start`. What follows, such as an appendix, may have no heading of its own. */
const endOfSources = (paragraphs: readonly Paragraph[], start: number): number => {
  const deepest = paragraphs[start]?.level || Infinity
  let [end, count, since] = [start, 0, 0]
  for (let index = start; since <= LONGEST_SOURCE && index < paragraphs.length; index += 1) {
    const { level, text } = paragraphs[index]!
    if (index > start && ((level > 0 && level <= deepest) || names.test(text))) break
    const found = text.match(years)?.length ?? 0
    if (found * LONGEST_SOURCE < text.length) {
      since += text.length
      continue
    }
    end = index + 1
    count += found
    since = 0
  }
  return count >= FEWEST_SOURCES ? end : start
}

const lengthOf = (paragraphs: readonly Paragraph[]) => paragraphs.reduce((sum, { text }) => sum + text.length, 0)
