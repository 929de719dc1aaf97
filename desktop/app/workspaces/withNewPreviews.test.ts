import { exampleCalibration } from "@vantelo/contracts/testing/exampleCalibration"
import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import { changePreviews } from "@vantelo/contracts/calibrationPreviews"
import { expect, it } from "vitest"
import { createPreviewMemory } from "../../../renderer/pages/shared/createPreviewMemory.ts"
import { withNewPreviews } from "./withNewPreviews.ts"

/** A deck of which every preview says something else. */
const deck = (): DeliveryCalibrationWorkspace => {
  let count = 0
  return changePreviews(exampleCalibration(40) as DeliveryCalibrationWorkspace, () => {
    return `data:image/png;base64,${Buffer.from(`picture ${count++}`).toString("base64")}`
  })
}

it("sends each preview once, and the page has all of them all the time", async () => {
  const remember = createPreviewMemory()
  const sent: number[] = []
  const ask = (workspace: DeliveryCalibrationWorkspace) =>
    remember(async (known) => {
      const answer = withNewPreviews(workspace, known)
      sent.push(Object.keys(answer.previews ?? {}).length)
      return answer
    })
  const first = deck()
  const changed = {
    ...first,
    pages: first.pages.with(3, { ...first.pages[3]!, previewUrl: "data:image/png;base64,bmV3" }),
  }
  expect(await ask(first)).toEqual(first)
  expect(await ask(changed)).toEqual(changed)
  expect(await ask(changed)).toEqual(changed)
  expect(sent).toEqual([expect.any(Number), 1, 0])
  expect(sent[0]).toBeGreaterThanOrEqual(40)
})

it("gives whoever names no previews the workspace as it is", () => {
  const workspace = deck()
  expect(withNewPreviews(workspace, undefined)).toEqual({ workspace })
})
