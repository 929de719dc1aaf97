/*
 * Moves or copies the whole data folder of a storage, opens the database in its new place and
 * checks that the projects follow. Both their rows and their project files must name the new
 * folder. The second test makes one project file impossible to write, and expects the opening to
 * succeed and a later one to catch up.
 */
import { cpSync, mkdirSync, renameSync, rmdirSync, rmSync } from "node:fs"
import { dirname, join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../testing/temporaryFolder.ts"
import { dualWrite, dualWriteRules } from "./dualWrite.ts"
import { openProductDatabase } from "./openProductDatabase.ts"
import { PROJECT_FILE, projectSnapshotText } from "./projectSnapshotFile.ts"
import { listProjects } from "./SqliteProjectRepository.ts"
import { nextState, projectFileText, temporaryStorage } from "./testing/temporaryStorage.ts"

it.each([
  ["moved", renameSync],
  ["copied", (from: string, to: string) => cpSync(from, to, { recursive: true })],
] as const)(
  "projects whose folder was %s with all of the user's data are saved in their new place",
  async (how, carry) => {
    using elsewhere = temporaryFolder()
    using storage = temporaryStorage(temporaryFolder())
    const original = await storage.addProject()
    const path = join(elsewhere.path, "data")
    carry(storage.path, path)

    const database = openProductDatabase(join(path, "database/vantelo.db"))
    const [project] = listProjects(database)
    // The place follows from the database's own path: "data/database/vantelo.db" gives
    // "data/projects" and the id.
    expect(project?.projectPath).toBe(join(path, "projects", original.id))
    const next = nextState(project!)
    await dualWrite(database, dualWriteRules.recovery, { previousProject: project!, project: next, events: [] })
    expect(projectFileText(next)).toBe(projectSnapshotText(next))
    // The copy must not write into the folder it was copied from.
    if (how === "copied") expect(projectFileText(original)).toBe(projectSnapshotText(original))
    database.close()
  },
)

it("a project that can't be written keeps nobody from the others, and is written once that is possible", async () => {
  using elsewhere = temporaryFolder()
  using storage = temporaryStorage(temporaryFolder())
  await storage.addProject()
  const { id } = await storage.addProject()
  const path = join(elsewhere.path, "data")
  renameSync(storage.path, path)
  const open = () => {
    const database = openProductDatabase(join(path, "database/vantelo.db"))
    const projects = listProjects(database)
    database.close()
    return projects
  }
  const file = join(path, "projects", id, PROJECT_FILE)
  rmSync(file)
  // A directory in the file's place makes writing fail, whatever the user's permissions.
  mkdirSync(file)

  const projects = open()
  expect(projects.map(({ projectPath }) => dirname(projectPath))).toEqual(Array(2).fill(join(path, "projects")))
  rmdirSync(file)
  // The first opening has already saved the new path in the row, so this project no longer counts
  // as moved. Its file is written because the failed write was noted.
  open()
  const project = projects.find((each) => each.id === id)!
  expect(projectFileText(project)).toBe(projectSnapshotText(project))
})
