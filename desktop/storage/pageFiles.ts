/** The file of a page in the project folder. All numbers of a deck have the same width, at least two digits. */
export const pageFile = (pageIndex: number, pageType: string, pageCount: number): string => {
  const width = Math.max(2, String(pageCount).length)
  return `svg_output/${String(pageIndex).padStart(width, "0")}_${pageType}.svg`
}
