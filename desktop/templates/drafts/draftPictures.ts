import type { SlidePicture } from "@vantelo/contracts/slidePictures"
import { previewOf } from "../catalog/readPreview.ts"
import { readStagedPages } from "../pages/stagedPages.ts"

/** The pages that the agent has drawn by now. One may name a picture that isn't there. */
export const draftPictures = async (workspace: string): Promise<readonly SlidePicture[]> => {
  const pages = await readStagedPages(workspace)
  const drawn = pages.map(async ({ pageNumber, svg }) => {
    const preview = (await previewOf(workspace, svg).catch(() => undefined)) ?? previewAlone(svg)
    return { pageNumber, picture: preview.dataUrl }
  })
  return Promise.all(drawn)
}

const previewAlone = (svg: string) => ({ dataUrl: `data:image/svg+xml;base64,${Buffer.from(svg).toString("base64")}` })
