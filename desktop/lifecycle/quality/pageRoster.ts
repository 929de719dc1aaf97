import { generatedSlideSchema, type GeneratedSlide } from "@vantelo/contracts/generatedSlide"
import type { ProjectSnapshot } from "@vantelo/contracts/project"

const FOLDER = "svg_output/"

export const pageFileOf = ({ svgSourcePath }: GeneratedSlide): string => svgSourcePath.slice(FOLDER.length)

/** The files of a deck's pages, in their order. Fails unless each page is there, under the name of its place and role. */
export const requirePageRoster = (project: ProjectSnapshot, slides: readonly GeneratedSlide[]): readonly string[] => {
  const pages = slides.map((slide) => generatedSlideSchema.parse(slide)).toSorted((a, b) => a.pageIndex - b.pageIndex)
  if (pages.length !== project.pageCount) {
    throw new Error("Generated Slide roster does not match Project page count")
  }
  const width = Math.max(2, String(project.pageCount).length)
  const numbered = pages.map((page, index) => ({ page, number: String(index + 1).padStart(width, "0") }))
  const isInPlace = ({ page, number }: (typeof numbered)[number], index: number) =>
    page.projectId === project.id && page.pageIndex === index + 1 && page.pageKey === `P${number}`
  if (!numbered.every(isInPlace)) {
    throw new Error("Generated Slide roster has invalid project, page index or page key")
  }
  if (numbered.some(({ page, number }) => page.svgSourcePath !== `${FOLDER}${number}_${page.pageType}.svg`)) {
    throw new Error("Generated Slide roster has an invalid role filename")
  }
  if (new Set(pages.map(({ id }) => id)).size !== pages.length) {
    throw new Error("Generated Slide roster contains duplicate IDs")
  }
  return pages.map(pageFileOf)
}
