import type { DeliveryCalibrationWorkspace } from "./calibration.ts"

/**
 * Previews are nearly all of a workspace, and most answers change one of them. Whoever names the previews that it has gets
 * a workspace that refers to each by its digest, and beside it only those that are new.
 */

export const previewReference = (digest: string): string => `data:image/svg+xml;base64,${digest}`

const reference = /^data:image\/svg\+xml;base64,([0-9a-f]{64})$/

export const referencedPreview = (url: string): string | undefined => reference.exec(url)?.[1]

type Change = (url: string) => string

const changed = <Key extends string>(key: Key, record: { readonly [Each in Key]?: string | undefined }, by: Change) => {
  const url = record[key]
  return url === undefined ? {} : { [key]: by(url) }
}

/** The workspace with another address for each of its previews. */
export const changePreviews = (workspace: DeliveryCalibrationWorkspace, by: Change): DeliveryCalibrationWorkspace => {
  const { pages, proposal, editing } = workspace
  return {
    ...workspace,
    pages: pages.map((page) => ({ ...page, ...changed("previewUrl", page, by) })),
    ...(proposal && {
      proposal: {
        ...proposal,
        pages: proposal.pages.map((page) => ({
          ...page,
          ...changed("beforePreviewUrl", page, by),
          ...changed("afterPreviewUrl", page, by),
        })),
      },
    }),
    ...(editing && {
      editing: {
        ...editing,
        imageResources: editing.imageResources.map((image) => ({ ...image, ...changed("previewUrl", image, by) })),
      },
    }),
  }
}
