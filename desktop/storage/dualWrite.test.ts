/*
 * Checks that a project's row, its `project.json` and its events change together or not at all,
 * against a real database and folder. Tests build a write with `writeNext`, hook into its steps to
 * make them fail or to look at the disk halfway, and then compare what is stored with the state
 * before. Others change the row behind the caller's back, or take the write lock over a second
 * connection, to pin down which concurrent changes are refused and which are kept.
 */
import { readFileSync } from "node:fs"
import { join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { describe, expect, it } from "vitest"
import { dualWrite, dualWriteRules, type DualWrite, type DualWriteRules } from "./dualWrite.ts"
import { openNodeDatabase } from "./openNodeDatabase.ts"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { projectSnapshotText } from "./projectSnapshotFile.ts"
import { findProject } from "./SqliteProjectRepository.ts"
import {
  nextState,
  projectFileText,
  statusEvent,
  temporaryFiles,
  temporaryStorage,
} from "./testing/temporaryStorage.ts"
import { transaction } from "./transaction.ts"

/**
 * The event is made from the project that is written, also when a test supplies its own, so the
 * two agree. `fields` is spread last and can replace any part.
 */
const writeNext = (previousProject: ProjectSnapshot, fields: Partial<DualWrite> = {}): DualWrite => {
  const project = fields.project ?? nextState(previousProject)
  return { previousProject, project, events: [statusEvent(project)], ...fields }
}

const eventCount = (database: ProductDatabase, { id }: ProjectSnapshot) =>
  database.prepare("SELECT count(*) AS n FROM project_events WHERE project_id = ?").get(id)?.["n"]

const fails = () => {
  throw new Error("no room")
}

describe("a dual write", () => {
  it("changes the row, project.json and the history together", async () => {
    using storage = temporaryStorage()
    const previous = await storage.addProject()
    const write = writeNext(previous)
    await dualWrite(storage.database, dualWriteRules.recovery, write)
    expect(findProject(storage.database, previous.id)).toEqual(write.project)
    expect(projectFileText(previous)).toBe(projectSnapshotText(write.project))
    expect(eventCount(storage.database, previous)).toBe(1)
  })

  // The steps lie on both sides of the file write. After `beforeSnapshot` only the transaction has
  // to be given up; from `afterSnapshot` on, `project.json` is already new and has to be put back
  // as well.
  it.each(["beforeSnapshot", "afterSnapshot", "afterProject", "afterEvents"] as const)(
    "leaves everything as it was when the step %s fails",
    async (step) => {
      using storage = temporaryStorage()
      const previous = await storage.addProject()
      const write = writeNext(previous, { [step]: fails })
      await expect(dualWrite(storage.database, dualWriteRules.recovery, write)).rejects.toThrow("no room")
      expect(findProject(storage.database, previous.id)).toEqual(previous)
      expect(projectFileText(previous)).toBe(projectSnapshotText(previous))
      expect(eventCount(storage.database, previous)).toBe(0)
      expect(temporaryFiles(storage.path)).toEqual([])
    },
  )

  it("has the old project.json at hand before it writes the new one, since the disk may be full afterwards", async () => {
    using storage = temporaryStorage()
    const previous = await storage.addProject()
    const atHand: string[] = []
    const write = writeNext(previous, {
      // Runs when the new `project.json` is in place and the prepared copy of the old one is still
      // waiting, so that copy is the only temporary file to find.
      afterSnapshot: () => {
        for (const name of temporaryFiles(previous.projectPath)) {
          atHand.push(readFileSync(join(previous.projectPath, name), "utf8"))
        }
      },
    })
    await dualWrite(storage.database, dualWriteRules.recovery, write)
    expect(atHand).toEqual([projectSnapshotText(previous)])
    expect(temporaryFiles(storage.path)).toEqual([])
  })

  it("keeps what others have changed meanwhile, as far as its rules don't compare it", async () => {
    using storage = temporaryStorage()
    const stored = await storage.addProject({ sessionId: "bound meanwhile" })
    // The caller's snapshot lacks the session, as if it had been read before the binding. The
    // export rules compare only the status revision, so it is still accepted.
    const { sessionId: _, ...previous } = stored
    const failing = writeNext(previous, { afterEvents: fails })
    await expect(dualWrite(storage.database, dualWriteRules.export, failing)).rejects.toThrow("no room")
    // What is put back is the stored state and not the caller's older one, which would drop the
    // session.
    expect(projectFileText(stored)).toBe(projectSnapshotText(stored))
    await dualWrite(storage.database, dualWriteRules.export, writeNext(previous))
    const next = findProject(storage.database, stored.id)
    // `sessionId` is absent from both the caller's old and new snapshot, so it doesn't count as
    // changed and the stored value stays.
    expect(next).toEqual({ ...nextState(previous), sessionId: "bound meanwhile" })
    expect(projectFileText(stored)).toBe(projectSnapshotText(next!))
  })

  it("puts moved files back, the last one first, before others can write again", async () => {
    using storage = temporaryStorage()
    const other = openNodeDatabase(storage.databasePath)
    // With a wait, the attempt below would block the very thread that has to release the lock.
    other.exec("PRAGMA busy_timeout=0")
    const previous = await storage.addProject()
    const undone: string[] = []
    const write = writeNext(previous, {
      afterSnapshot: (onFailure) => {
        onFailure(() => undone.push("deck"))
        onFailure(() => undone.push("report"))
        // Registered last, so it runs first. If the lock were gone by then, its assertion would
        // fail and replace "no room" as the reported error.
        onFailure(() => expect(() => other.exec("BEGIN IMMEDIATE")).toThrow("locked"))
      },
      afterEvents: fails,
    })
    await expect(dualWrite(storage.database, dualWriteRules.export, write)).rejects.toThrow("no room")
    expect(undone).toEqual(["report", "deck"])
    other.close()
  })

  it("tells of all failures where its rules ask for it, or else of the last", async () => {
    using storage = temporaryStorage()
    const previous = await storage.addProject()
    const write = writeNext(previous, {
      afterSnapshot: (onFailure) =>
        onFailure(() => {
          throw new Error("stuck")
        }),
      afterEvents: fails,
    })
    const rules: DualWriteRules = { ...dualWriteRules.recovery, undoFailed: "Files are out of place" }
    await expect(dualWrite(storage.database, dualWriteRules.recovery, write)).rejects.toThrow("stuck")
    await expect(dualWrite(storage.database, rules, write)).rejects.toThrow(
      expect.objectContaining({
        message: "Files are out of place",
        errors: [new Error("no room"), new Error("stuck")],
      }),
    )
    // The way back for `project.json` is registered before the failing one and so runs after it:
    // one failed undo step must not keep the others from running.
    expect(projectFileText(previous)).toBe(projectSnapshotText(previous))
  })

  const changes: ReadonlyArray<readonly [keyof typeof dualWriteRules, Partial<ProjectSnapshot>, boolean]> = [
    ["recovery", { statusRevision: 1 }, true],
    ["recovery", { updatedAt: "2026-03-01T09:00:01Z" }, true],
    ["recovery", { sessionId: "another" }, true],
    ["recovery", { name: "Another name" }, false],
    ["quality", { status: "IMPORTING" }, true],
    ["export", { sessionId: "another", updatedAt: "2026-03-01T09:00:01Z" }, false],
    ["export", { statusRevision: 1 }, true],
  ]
  it.each(changes)("of the rules %s meets a row that has changed by %o: refused %s", async (name, change, refused) => {
    using storage = temporaryStorage()
    const stored = await storage.addProject(change)
    // Sets the four fields that rules can compare back to what the caller had read, while the row
    // keeps the change.
    const { sessionId: _, ...previous } = { ...stored, ...initial }
    const save = () => dualWrite(storage.database, dualWriteRules[name], writeNext(previous))
    if (!refused) return await save()
    await expect(save()).rejects.toThrow(dualWriteRules[name].conflict)
    expect(findProject(storage.database, stored.id)).toEqual(stored)
    expect(projectFileText(stored)).toBe(projectSnapshotText(stored))
  })
  // Declared after its use, which works because the test bodies run only once the `describe` body
  // has been executed. The values must match those `addProject` starts with, or a row that should
  // be accepted would be refused.
  const initial = { statusRevision: 0, updatedAt: "2026-03-01T09:00:00Z", status: "CREATED" } as const
})

describe("a transaction", () => {
  it("refuses to wait for a promise", async () => {
    using storage = temporaryStorage()
    const previous = await storage.addProject()
    // The cast hides the promise from the compiler, so only the check at run time can catch it.
    // Anything after an `await` would run once the transaction is over.
    const wait = (async () => {}) as () => void
    expect(() => transaction(storage.database, wait)).toThrow("cannot wait")
    const write = writeNext(previous, { afterProject: wait })
    await expect(dualWrite(storage.database, dualWriteRules.recovery, write)).rejects.toThrow("cannot wait")
    expect(findProject(storage.database, previous.id)).toEqual(previous)
  })

  it("reports another process that doesn't stop writing, and changes nothing", async () => {
    using storage = temporaryStorage()
    const previous = await storage.addProject()
    const other = openNodeDatabase(storage.databasePath)
    other.exec("BEGIN IMMEDIATE")
    // Waiting blocks the thread, and the lock is given up only below, so a short limit ends a wait
    // that can't succeed.
    storage.database.exec("PRAGMA busy_timeout=50")
    await expect(dualWrite(storage.database, dualWriteRules.recovery, writeNext(previous))).rejects.toThrow(
      "database is locked",
    )
    expect(projectFileText(previous)).toBe(projectSnapshotText(previous))
    other.exec("COMMIT")
    await dualWrite(storage.database, dualWriteRules.recovery, writeNext(previous))
    other.close()
  })
})
