import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { SlidePicture } from "@vantelo/contracts/slidePictures"
import type { LocalSlideEditingPersistence } from "../svg-edit/LocalSlideEditingPersistence.ts"
import type { CalibrationPages } from "./CalibrationPages.ts"

interface Sources {
  readonly slides: LocalSlideEditingPersistence
  readonly pages: CalibrationPages
}

/** The slides that the deck has by now. One that the agent is just replacing is missing until the next question. */
export const readSlidePictures = async (
  { slides, pages }: Sources,
  project: ProjectSnapshot,
): Promise<readonly SlidePicture[]> => {
  const index = await slides.loadIndex(project.id)
  const read = async (slideId: string, pageNumber: number) => {
    const loaded = await slides.load(project.id, slideId).catch(() => undefined)
    const picture = loaded && (await pages.preview(project, loaded.sourceDigest, async () => loaded.svg))
    return picture === undefined ? [] : [{ pageNumber, picture }]
  }
  const pictures = await Promise.all((index?.slides ?? []).map(({ slide }) => read(slide.id, slide.pageIndex)))
  return pictures.flat()
}
