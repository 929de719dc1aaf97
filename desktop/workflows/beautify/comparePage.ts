import type { BeautifySlideLock } from "@vantelo/contracts/beautify"
import { differenceDetail, isSame, multisetDifference, stringsFor } from "./slideWords.ts"

export interface RedrawnPage {
  /** What the page will say once it is a slide. */
  readonly words: BeautifySlideLock
  /** The names of the pictures that it shows, each as often as it does. */
  readonly pictures: readonly string[]
}

/** What keeps a page from taking the place of its old slide, in words for whoever has drawn it. */
export const comparePage = (slide: BeautifySlideLock, page: RedrawnPage): readonly string[] => {
  const { missing, unexpected } = multisetDifference(stringsFor(slide), stringsFor(page.words))
  const difference = { missing: missing.map(asWrittenOn(slide)), unexpected }
  const lost = multisetDifference(
    slide.pictures.map(({ file }) => file),
    page.pictures,
  ).missing
  return [
    ...(isSame(difference) ? [] : [`the page must say exactly what the slide said. ${detailOf(difference)}`]),
    ...(lost.length === 0 ? [] : [`these pictures are missing: ${lost.map((file) => `../images/${file}`).join(", ")}`]),
  ]
}

const LONGEST = 2400

/** What is one paragraph to its reader may be several to an office program. */
const detailOf = (difference: Parameters<typeof differenceDetail>[0]) =>
  `${differenceDetail(difference, LONGEST)}. Each text is one paragraph: data-paragraph-line-break="" marks the first line of each, and only that; the further lines of a list item begin where its words begin`

const asWrittenOn =
  ({ texts }: BeautifySlideLock) =>
  (missing: string) =>
    texts.find(({ text }) => text === missing)?.written ?? missing
