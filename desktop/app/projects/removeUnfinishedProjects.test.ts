/*
 * Sets up folders as a broken-off creation leaves them, next to folders with other files and
 * projects that have rows, then runs the cleanup once and looks at which folders remain.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { PROJECT_DIRECTORIES } from "../../storage/projectFolders.ts"
import { SqliteProjectRepository } from "../../storage/SqliteProjectRepository.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { removeUnfinishedProjects } from "./removeUnfinishedProjects.ts"

it("what a killed creation left behind goes, and whatever may be somebody's work stays", async () => {
  using storage = temporaryStorage()
  const { projectsRoot, database } = storage
  const { id: live } = await storage.addProject()
  const { id: deleted } = await storage.addProject({ deletedAt: "2026-03-01T09:00:00.000Z" })
  // Keys become folder names, values the one file inside. An empty value means directories only,
  // as when creation stopped before its first file.
  const left = { early: "", late: "project.json", template: "templates/cache/selected-workspace/design_spec.md" }
  const kept = { imported: "sources/originals/report.docx", drawn: "svg_output/01_cover.svg", foreign: "notes.txt" }
  for (const [id, file] of Object.entries({ ...left, ...kept })) {
    for (const folder of PROJECT_DIRECTORIES) mkdirSync(join(projectsRoot, id, folder), { recursive: true })
    // Not recursive, so it relies on the loop above having made `templates/cache`.
    mkdirSync(join(projectsRoot, id, "templates/cache/selected-workspace"))
    if (file) writeFileSync(join(projectsRoot, id, file), "{}")
  }
  const repository = new SqliteProjectRepository(database)
  const errors: unknown[] = []
  await removeUnfinishedProjects({
    projectsRoot,
    get: (id) => repository.findById(id),
    onError: (error) => errors.push(error),
  })
  // The deleted project keeps its folder because its row is still found.
  expect(readdirSync(projectsRoot).toSorted()).toEqual([live, deleted, ...Object.keys(kept)].toSorted())
  expect(errors).toEqual([])
})
