/** All numbers of a deck have the same width, at least two digits. */
const numberIn = (pageCount: number, pageNumber: number) =>
  String(pageNumber).padStart(Math.max(2, String(pageCount).length), "0")

/** What a page is called wherever it is not its place that counts, such as P01. */
export const pageKeyOf = (pageNumber: number, pageCount: number): string => `P${numberIn(pageCount, pageNumber)}`

/** The file of a page in the project folder. */
export const pageFile = (pageNumber: number, pageType: string, pageCount: number): string =>
  `svg_output/${numberIn(pageCount, pageNumber)}_${pageType}.svg`
