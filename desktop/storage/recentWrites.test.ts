/*
 * Tests that a project's row, its `project.json` and its events agree after writers were killed or
 * ran side by side, and that opening the database repairs what they left. Real processes do the
 * writing, since only a killed process leaves a write half done. The usual course is to start
 * writers, wait for their end, open and close the database for its repair, and then compare
 * through `expectWhole`.
 */
import { spawn } from "node:child_process"
import { once } from "node:events"
import { mkdirSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout } from "node:timers/promises"
import { fileURLToPath } from "node:url"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { describe, expect, it } from "vitest"
import { openProductDatabase } from "./openProductDatabase.ts"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { projectSnapshotText } from "./projectSnapshotFile.ts"
import { noteWrite } from "./recentWrites.ts"
import { findProject } from "./SqliteProjectRepository.ts"
import { nextState, projectFileText, temporaryFiles, temporaryStorage } from "./testing/temporaryStorage.ts"

/** Starts a process that writes, and resolves when it has begun. */
const startWriter = async (
  databasePath: string,
  count: number,
  moment: string,
  projects: readonly ProjectSnapshot[],
) => {
  const script = fileURLToPath(new URL("testing/writer.ts", import.meta.url))
  const parameters = [script, databasePath, String(count), moment, ...projects.map(({ id }) => id)]
  const writer = spawn(process.execPath, parameters, { stdio: ["ignore", "pipe", "inherit"] })
  // Listened for before the first output is awaited, so an early exit isn't missed. A writer that
  // dies without a word ends the race below instead of hanging the test.
  const ended = once(writer, "exit")
  await Promise.race([once(writer.stdout, "data"), ended])
  // `ended` is wrapped in an object because an async function that returned the promise itself
  // would wait for the exit. SIGKILL can't be caught, so the writer gets no chance to tidy up.
  return { kill: () => writer.kill("SIGKILL"), ended }
}

/** Whatever happened, the row, `project.json` and the history tell the same. Answers the revision. */
const expectWhole = (database: ProductDatabase, { id }: ProjectSnapshot) => {
  const project = findProject(database, id)
  if (!project) throw new Error(`Project ${id} is gone`)
  expect(projectFileText(project)).toBe(projectSnapshotText(project))
  const events = database.prepare("SELECT count(*) AS count FROM project_events WHERE project_id = ?").get(id)
  // Each write raises the revision by one and adds one event, so a lost or doubled event shows as
  // a different count.
  expect(events).toEqual({ count: project.statusRevision })
  return project.statusRevision
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)

// Each writer is a process of its own, which takes its time to start on a busy machine.
describe("projects stay whole", { timeout: 120_000 }, () => {
  it("in the old state when a process dies in any step of a dual write", async () => {
    using storage = temporaryStorage()
    const steps = ["beforeSnapshot", "afterSnapshot", "afterProject", "afterEvents"]
    const projects = await Promise.all(steps.map(() => storage.addProject()))
    const deaths = steps.map(async (step, index) => {
      // Each writer gets a project of its own and dies by itself at its step; `kill` isn't called
      // here.
      const writer = await startWriter(storage.databasePath, 1, step, projects.slice(index, index + 1))
      return writer.ended
    })
    expect(await Promise.all(deaths)).toEqual(steps.map(() => [null, "SIGKILL"]))
    openProductDatabase(storage.databasePath).close()
    // Even `afterEvents` comes before the commit, so all four rows stay at revision 0 and the
    // files must agree with that.
    expect(projects.map((project) => expectWhole(storage.database, project))).toEqual([0, 0, 0, 0])
    expect(temporaryFiles(storage.path)).toEqual([])
  })

  it("in the old or the new state when processes are killed at any moment", async () => {
    using storage = temporaryStorage()
    // Twelve fit into the 16 that the list of recent writes holds, so none drops out before it is
    // repaired.
    const projects = await Promise.all(Array.from({ length: 12 }, () => storage.addProject()))
    const revisions: number[] = []
    for (let round = 0; round < 4; round++) {
      const start = () => startWriter(storage.databasePath, Infinity, "none", projects)
      for (const writer of await Promise.all([start(), start(), start()])) {
        await setTimeout(Math.random() * 300)
        writer.kill()
        await writer.ended
      }
      openProductDatabase(storage.databasePath).close()
      revisions.push(sum(projects.map((project) => expectWhole(storage.database, project))))
      expect(temporaryFiles(storage.path)).toEqual([])
    }
    // Without this the test would pass even if no writer ever committed.
    expect(revisions.at(-1)).toBeGreaterThan(0)
  })

  it("while two processes write at once, and both get through", async () => {
    using storage = temporaryStorage()
    const projects = [await storage.addProject(), await storage.addProject()]
    const writers = await Promise.all([1, 2].map(() => startWriter(storage.databasePath, 60, "none", projects)))
    const success = [0, null]
    expect(await Promise.all(writers.map(({ ended }) => ended))).toEqual([success, success])
    // Two writers with 60 writes each make 120, shared by two projects.
    expect(projects.map((project) => expectWhole(storage.database, project))).toEqual([60, 60])
  })
})

describe("opening the database", () => {
  it("repairs the projects written last, also when the folder of one is gone", async () => {
    using storage = temporaryStorage()
    const projects = await Promise.all(Array.from({ length: 17 }, () => storage.addProject()))
    // Each new id goes to the top of the list, which keeps 16. The seventeenth pushes out the
    // first, so that one stays unrepaired. The files are written ahead of their rows, as if the
    // process had died before the commit.
    for (const project of projects) {
      noteWrite(storage.database, project.id)
      await storage.files.writeProjectSnapshot(nextState(project))
    }
    const [first, gone, ...others] = projects
    rmSync(gone?.projectPath ?? "", { recursive: true })
    openProductDatabase(storage.databasePath).close()
    expect(others.map(projectFileText)).toEqual(others.map(projectSnapshotText))
    expect(first && projectFileText(first)).toBe(first && projectSnapshotText(nextState(first)))
  })

  it("works also when the list of recent writes doesn't", async () => {
    using storage = temporaryStorage()
    // A folder in place of the list makes reading it fail. The test passes if opening doesn't
    // throw.
    mkdirSync(join(storage.path, "database", "recent-writes.txt"))
    openProductDatabase(storage.databasePath).close()
  })

  it("leaves the temporary file of a living process alone", async () => {
    using storage = temporaryStorage()
    const { id, projectPath } = await storage.addProject()
    noteWrite(storage.database, id)
    const nameOf = (writer: number) => `.project-${writer}-0190a6e2-7c1b-7def-8abc-0123456789ab.tmp`
    // The parent process is alive and a different one, so its file stays. The file under this
    // process's own id is removed on opening.
    for (const writer of [process.ppid, process.pid]) writeFileSync(join(projectPath, nameOf(writer)), "")
    openProductDatabase(storage.databasePath).close()
    expect(temporaryFiles(projectPath)).toEqual([nameOf(process.ppid)])
  })
})
