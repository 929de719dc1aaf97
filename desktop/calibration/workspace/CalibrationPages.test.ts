import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { expect, it } from "vitest"
import { sha256 } from "../../files/sha256.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { forLists, PreviewPictures } from "../svg-edit/PreviewPictures.ts"
import { XmlSvgEditTransformer } from "../svg-edit/XmlSvgEditTransformer.ts"
import { CalibrationPages, type DeckSlide } from "./CalibrationPages.ts"
import { TextOverlaps } from "./TextOverlaps.ts"

it("draws no picture again because the deck was read without any, as for an export", async () => {
  using folder = temporaryFolder()
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"/>`
  const slide = { slide: { id: "one", pageIndex: 1 }, locked: false, loaded: { svg, sourceDigest: sha256(svg) } }
  const pages = new CalibrationPages(new XmlSvgEditTransformer(), new PreviewPictures(forLists), new TextOverlaps())
  const read = () =>
    pages.describe({ id: "deck", projectPath: folder.path } as ProjectSnapshot, [slide as DeckSlide], [])
  const drawn = read()[0]!.draw()
  read()
  read()
  expect(read()[0]!.draw()).toBe(drawn)
  expect(await drawn).toMatch(/^data:/)
})
