import { join } from "node:path"
import { expect, test } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { withEnding } from "./withEnding.ts"

const powerPoint = [{ name: "PowerPoint", extensions: ["pptx"] }]

test.each([
  ["Q3 board", "Q3 board.pptx", powerPoint],
  ["v1.2", "v1.2.pptx", powerPoint],
  ["Deck.PPTX", "Deck.PPTX", powerPoint],
  ["old", "old", powerPoint],
  ["taken", "taken", powerPoint],
  ["notes", "notes", []],
  ["notes", "notes", [{ name: "All", extensions: ["*"] }]],
])("a file that is saved as %s becomes %s", (typed, saved, filters) => {
  using folder = temporaryFolder({ old: "", "taken.pptx": "" })
  expect(withEnding(join(folder.path, typed), filters)).toBe(join(folder.path, saved))
})
