import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import { ifThere } from "../svg-edit/PreviewPictures.ts"
import type { CalibrationSource } from "./CalibrationSource.ts"

/**
 * The workspace with its pictures: with all of them, or else with the page in focus and whatever has been drawn by now.
 * People look at that page first, so it comes first.
 */
export const withPictures = async (
  workspace: DeliveryCalibrationWorkspace,
  { pages: sources, listImages }: Pick<CalibrationSource, "pages" | "listImages">,
  isComplete: boolean,
): Promise<DeliveryCalibrationWorkspace> => {
  const ready = <Picture>(picture: Promise<Picture> | undefined) => (isComplete ? picture : ifThere(picture, undefined))
  const focused = sources.find(({ id }) => id === workspace.focus.pageId)
  await focused?.draw()
  const enlarged = focused?.drawLarge()
  const drawn = sources.map((page) => page.draw())
  const large = await ready(enlarged)
  const small = await Promise.all(drawn.map(ready))
  const pages = workspace.pages.map((page, index) => {
    const previewUrl = (page.id === focused?.id && large) || small[index]
    return previewUrl ? { ...page, previewUrl } : page
  })
  const { editing } = workspace
  return { ...workspace, pages, ...(editing && { editing: { ...editing, imageResources: [...(await listImages())] } }) }
}
