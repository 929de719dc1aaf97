import { basename } from "node:path/posix"
import { generatedSlideSchema, type GeneratedSlide } from "@vantelo/contracts/generatedSlide"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { pageFile, pageKeyOf } from "../../storage/pageFiles.ts"

/** The name of its file, without the folder that it shares with all pages. */
export const pageFileOf = ({ svgSourcePath }: GeneratedSlide): string => basename(svgSourcePath)

/** The files of a deck's pages, in their order. Fails unless each page is there, under the name of its place and role. */
export const requirePageRoster = (project: ProjectSnapshot, slides: readonly GeneratedSlide[]): readonly string[] => {
  const pages = slides.map((slide) => generatedSlideSchema.parse(slide)).toSorted((a, b) => a.pageIndex - b.pageIndex)
  if (pages.length !== project.pageCount) {
    throw new Error("Generated Slide roster does not match Project page count")
  }
  const isInPlace = ({ projectId, pageIndex, pageKey }: GeneratedSlide, index: number) =>
    projectId === project.id && pageIndex === index + 1 && pageKey === pageKeyOf(pageIndex, pages.length)
  if (!pages.every(isInPlace)) {
    throw new Error("Generated Slide roster has invalid project, page index or page key")
  }
  const isNamedByRole = ({ pageIndex, pageType, svgSourcePath }: GeneratedSlide) =>
    svgSourcePath === pageFile(pageIndex, pageType, pages.length)
  if (!pages.every(isNamedByRole)) {
    throw new Error("Generated Slide roster has an invalid role filename")
  }
  if (new Set(pages.map(({ id }) => id)).size !== pages.length) {
    throw new Error("Generated Slide roster contains duplicate IDs")
  }
  return pages.map(pageFileOf)
}
