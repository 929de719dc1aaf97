import { readdirSync, rmSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { openGeneratedDeck } from "../../lifecycle/testing/openGeneratedDeck.ts"
import { openCalibration } from "./testing/openCalibration.ts"

it("a deck shows the slides that it has, before anybody may polish it, and without one whose file is gone", async () => {
  using deck = await openGeneratedDeck()
  const service = openCalibration(deck.storage.database)
  const slides = async () => (await service.loadSlidePictures(deck.id)).map(({ pageNumber }) => pageNumber)
  expect(await slides()).toEqual([1, 2, 3])
  const pages = join(deck.projectPath, "svg_output")
  rmSync(join(pages, readdirSync(pages).toSorted()[1]!))
  expect(await slides()).toEqual([1, 3])
})
