import { expect, it } from "vitest"
import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import type { CalibrationSource } from "./CalibrationSource.ts"
import { withPictures } from "./withPictures.ts"

it("shows the page in focus at once, and the others and the details when they are drawn", async () => {
  const [drawing, enlarging] = [Promise.withResolvers<string>(), Promise.withResolvers<string>()]
  const page = (id: string, draw: Promise<string>) => ({ id, draw: () => draw, drawLarge: () => enlarging.promise })
  const pages = [page("one", drawing.promise), page("two", Promise.resolve("two"))]
  const source = { pages, listImages: async () => [] } as unknown as CalibrationSource
  const workspace = { pages: pages.map(({ id }) => ({ id })), focus: { pageId: "two" } } as DeliveryCalibrationWorkspace
  const draw = async (isComplete: boolean) =>
    (await withPictures(workspace, source, isComplete)).pages.map(({ previewUrl }) => previewUrl)

  expect(await draw(false)).toEqual([undefined, "two"])
  const complete = draw(true)
  drawing.resolve("one")
  enlarging.resolve("two, large")
  expect(await complete).toEqual(["one", "two, large"])
})
