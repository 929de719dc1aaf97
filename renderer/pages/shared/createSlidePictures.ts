import { type Accessor, createEffect, createSignal, untrack } from "solid-js"
import type { SlidePicture } from "@vantelo/contracts/slidePictures"
import type { VanteloTemplates, VanteloWorkspaces } from "../../bridge/VanteloBridge.ts"
import { requireData } from "./answers.ts"

export type LoadSlidePictures = (projectId: string) => Promise<readonly SlidePicture[]>

export const loadSlidePicturesFrom =
  (workspaces: VanteloWorkspaces): LoadSlidePictures =>
  async (projectId) =>
    (await requireData(workspaces.loadSlidePictures(projectId))).slides

export const loadTemplatePicturesFrom =
  (templates: Pick<VanteloTemplates, "pictures">) =>
  async (draftId: string): Promise<readonly SlidePicture[]> =>
    (await requireData(templates.pictures(draftId))).pages

/** The pictures of the finished slides by their numbers, read anew for each one that comes. */
export const createSlidePictures = (
  load: Accessor<(() => Promise<readonly SlidePicture[]>) | undefined>,
  completed: Accessor<number>,
): Accessor<ReadonlyMap<number, string>> => {
  const [pictures, setPictures] = createSignal<ReadonlyMap<number, string>>(new Map())
  let question = 0
  createEffect(completed, (count) => {
    const asked = ++question
    if (count === 0) return
    // Without pictures the numbers stay.
    const answer = untrack(() => load()?.().catch(() => undefined))
    void answer?.then((slides) => {
      if (slides && asked === question) setPictures(new Map(slides.map((slide) => [slide.pageNumber, slide.picture])))
    })
  })
  return pictures
}
