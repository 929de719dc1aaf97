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
  const sections: Some[][] = [[]]
  let deepest = Infinity
  for (const paragraph of paragraphs) {
    const { level, text } = paragraph
    const isNamed = names.test(text)
    if (isNamed || (level > 0 && level <= deepest)) {
      sections.push([])
      deepest = isNamed && level > 0 ? level : Infinity
    }
    sections.at(-1)?.push(paragraph)
  }
  const rest = sections.flatMap((section) => section.slice(sourcesIn(section)))
  return lengthOf(rest) * 2 < lengthOf(paragraphs) ? paragraphs : rest
}

/** How many paragraphs are sources, with their heading. What follows, such as an appendix, may have no heading of its own. */
const sourcesIn = (section: readonly Paragraph[]): number => {
  if (!names.test(section[0]?.text ?? "")) return 0
  let [end, count, since] = [0, 0, 0]
  for (const [index, { text }] of section.entries()) {
    const found = text.match(years)?.length ?? 0
    const isSource = found * LONGEST_SOURCE >= text.length
    since = isSource ? 0 : since + text.length
    if (since > LONGEST_SOURCE) break
    if (!isSource) continue
    end = index + 1
    count += found
  }
  return count >= FEWEST_SOURCES ? end : 0
}

const lengthOf = (paragraphs: readonly Paragraph[]) => paragraphs.reduce((sum, { text }) => sum + text.length, 0)
