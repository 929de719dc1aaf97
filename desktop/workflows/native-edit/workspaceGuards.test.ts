import { join } from "node:path"
import { expect, it } from "vitest"
import { requireInputPaths } from "./workspaceGuards.ts"

const missing = join(import.meta.dirname, "missing")

it.each([
  ["projects/1", "deck.pptx", "Project path must be absolute"],
  [missing, "deck.pptx", "Native design source must be a Project PPTX"],
  [missing, "sources/originals/../deck.pptx", "Native design source must be a Project PPTX"],
  [missing, "sources/originals/deck.pptx", "ENOENT"],
  [import.meta.filename, "sources/originals/deck.pptx", "Project path must be a directory"],
])(
  "what is wrong with the paths themselves is told before the disk is asked: %s, %s",
  async (project, deck, failure) => {
    await expect(requireInputPaths(project, deck)).rejects.toThrow(failure)
  },
)
