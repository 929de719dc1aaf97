interface Paragraph {
  readonly text: string
}

/** Lists of sources have years between marks, as in `Springer, 2019.`, which dates and sentences hardly have. */
const yearsOfSources = /(?<!\d)[.,，．] ?(?:19|20)\d\d[a-z]?(?:[.,:，．]|;\d)|[(（](?:19|20)\d\d[a-z]?[)）][.,:]/g
const LONGEST_SOURCE = 400
const FEWEST_SOURCES = 5
/** Many a source is broken into lines, of which one has its year. */
const MOST_LINES = 8

/** What is left of a text without its lists of sources. One that has little else is about them, and stays as it is. */
export const withoutReferences = <Some extends Paragraph>(paragraphs: readonly Some[]): readonly Some[] => {
  const lists: { first: number; last: number; count: number }[] = []
  for (const [index, { text }] of paragraphs.entries()) {
    const count = text.match(yearsOfSources)?.length ?? 0
    if (count * LONGEST_SOURCE < text.length) continue
    const list = lists.at(-1)
    if (list && index - list.last <= MOST_LINES) {
      list.last = index
      list.count += count
    } else lists.push({ first: index, last: index, count })
  }
  const long = lists.filter(({ count }) => count >= FEWEST_SOURCES)
  const rest = paragraphs.filter((_, index) => !long.some(({ first, last }) => first <= index && index <= last))
  return lengthOf(rest) * 2 < lengthOf(paragraphs) ? paragraphs : rest
}

const lengthOf = (paragraphs: readonly Paragraph[]) => paragraphs.reduce((sum, { text }) => sum + text.length, 0)
