import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import { changePreviews, previewReference } from "@vantelo/contracts/calibrationPreviews"
import { sha256 } from "../../files/sha256.ts"

/** The answer for a page that has some previews already. One that names none gets the workspace as it is. */
export const withNewPreviews = (workspace: DeliveryCalibrationWorkspace, known: readonly string[] | undefined) => {
  if (!known) return { workspace }
  const previews: Record<string, string> = {}
  const refer = (url: string) => {
    const digest = sha256(url)
    if (!known.includes(digest)) previews[digest] = url
    return previewReference(digest)
  }
  return { workspace: changePreviews(workspace, refer), previews }
}
