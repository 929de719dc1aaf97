import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import { changePreviews, referencedPreview } from "@vantelo/contracts/calibrationPreviews"

interface SparingAnswer {
  readonly workspace: DeliveryCalibrationWorkspace
  readonly previews?: Readonly<Record<string, string>> | undefined
}

/** Keeps the previews of the last answer, so that the next one brings only new ones, and puts them into their places. */
export const createPreviewMemory = () => {
  let latest: ReadonlyMap<string, string> = new Map()
  return async (ask: (knownPreviews: string[]) => Promise<SparingAnswer>): Promise<DeliveryCalibrationWorkspace> => {
    const known = latest
    const { workspace, previews = {} } = await ask([...known.keys()])
    const present = new Map<string, string>()
    const joined = changePreviews(workspace, (url) => {
      const digest = referencedPreview(url)
      const preview = digest && (previews[digest] ?? known.get(digest))
      if (preview) present.set(digest, preview)
      return preview ?? url
    })
    latest = present
    return joined
  }
}
