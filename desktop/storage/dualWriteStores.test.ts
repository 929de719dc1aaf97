/*
 * Runs the same four tests against five persistence classes that each save a project's next state
 * together with records of their own. The `stores` table describes each class by the fields of the
 * next state, a `prepare` function and two error messages. `prepared` adds a project, derives its
 * next state with one event and lets `prepare` set the stage, so a test can disturb the storage
 * between the setup and the save. The three refusal tests compare the whole storage before and
 * after the failed save, which brings partial writes to light.
 */
import { randomUUID } from "node:crypto"
import type { ConfirmationRecord } from "@vantelo/contracts/confirmation"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { stage1Payload, stage1Recommendations } from "@vantelo/contracts/testing/confirmUiDocuments"
import { someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { LocalExportPersistence } from "./exports/LocalExportPersistence.ts"
import { LocalStandardConfirmationPersistence } from "./confirmations/LocalStandardConfirmationPersistence.ts"
import { LocalStandardOutlinePersistence } from "./outlines/LocalStandardOutlinePersistence.ts"
import { LocalStandardSourcePersistence } from "./sources/LocalStandardSourcePersistence.ts"
import { projectSnapshotText } from "./projectSnapshotFile.ts"
import type { ProjectStateChange } from "./ProjectStateChange.ts"
import { LocalQualityCheckPersistence } from "./quality/LocalQualityCheckPersistence.ts"
import { appendProjectEvent } from "./SqliteProjectEventRepository.ts"
import { findProject } from "./SqliteProjectRepository.ts"
import {
  addSlides,
  everythingIn,
  issueOf,
  outlineOf,
  qualityRunOf,
  sourceOf,
  stageExport,
} from "./testing/exampleRecords.ts"
import { nextState, projectFileText, statusEvent, temporaryStorage } from "./testing/temporaryStorage.ts"

/** What every store promises that saves a project's next state together with rows and files of its own. */

type Storage = ReturnType<typeof temporaryStorage>

/**
 * What differs from one store to the next. The tests see nothing else of it, so a new store joins
 * them by adding an entry to `stores`.
 */
interface Store {
  /** The project's next state. */
  readonly next?: Partial<ProjectSnapshot>
  /** Prepares a save that changes everything that the store can change at once. */
  readonly prepare: (storage: Storage, change: ProjectStateChange) => (change: ProjectStateChange) => Promise<void>
  /**
   * The error message when the project's row has moved on since `previousProject` was read.
   */
  readonly conflict: string
  /**
   * The error message when the next state names a folder other than that of the previous project.
   */
  readonly otherProject: string
}

/**
 * Each key becomes part of a test title, such as "the store of quality checks". Without `next`,
 * `nextState` gets undefined for the changed fields.
 */
const stores: Readonly<Record<string, Store>> = {
  sources: {
    next: { status: "IMPORTING" },
    prepare: ({ database }, { project }) => {
      const source = sourceOf(project)
      // The import's own event stands before those of the change. When a test repeats the id of
      // the change's event, the list therefore has a fresh event first and the refused one after
      // it.
      const imported = statusEvent(project, { eventType: "source.imported", payload: { sourceId: source.id } })
      return (change) =>
        new LocalStandardSourcePersistence(database).saveImports({
          ...change,
          sources: [source],
          events: [imported, ...change.events],
        })
    },
    conflict: "Project changed during source import",
    otherProject: "Source import changed the Project identity",
  },
  confirmations: {
    // The question was opened before the state changed, so the pending record carries the id and
    // the revision of the previous project, not of the next one.
    prepare: ({ database }, { previousProject }) => {
      const pending: ConfirmationRecord = {
        id: randomUUID(),
        projectId: previousProject.id,
        projectRevision: previousProject.statusRevision,
        createdAt: someTime,
        stage: "stage1",
        status: "PENDING",
        recommendation: stage1Recommendations,
      }
      // The spread keeps the id and the recommendation of the pending record, so this is the same
      // confirmation in its later state. `as const` keeps the status as the literal "CONFIRMED"
      // instead of widening it to string.
      const confirmation = {
        ...pending,
        status: "CONFIRMED",
        userResult: stage1Payload,
        confirmedAt: someTime,
      } as const
      const store = new LocalStandardConfirmationPersistence(database)
      const opened = store.savePending(pending, statusEvent(previousProject))
      return async (change) => {
        // Confirming waits for the pending record. If storing that failed, its error surfaces here
        // and nothing is confirmed.
        await opened
        await store.saveConfirmed({ ...change, confirmation, events: [statusEvent(change.project), ...change.events] })
      }
    },
    conflict: "Project changed during confirmation",
    otherProject: "Confirmation changed the Project identity",
  },
  outlines: {
    // This store takes a single `event` instead of a list, so `events` is split off and the rest
    // is passed on. The `!` holds because `prepared` puts exactly one event into each change.
    prepare:
      ({ database }, { project }) =>
      ({ events, ...change }) =>
        new LocalStandardOutlinePersistence(database).save({
          ...change,
          outline: outlineOf(project, 8),
          event: events[0]!,
        }),
    conflict: "Project changed during outline save",
    otherProject: "Outline changed the Project identity",
  },
  "quality checks": {
    next: { status: "READY_FOR_REVIEW", pageCount: 3 },
    // One issue is built from a stored slide and the other from a severity alone, so the save has
    // to write both kinds. The slides are added during the setup and so count as existing state in
    // the comparisons.
    prepare: ({ database }, { project }) => {
      const [slide] = addSlides(database, project)
      const qualityRun = qualityRunOf(project, { warningCount: 1 })
      const qualityIssues = [issueOf(qualityRun, slide), issueOf(qualityRun, { severity: "info" })]
      return (change) =>
        new LocalQualityCheckPersistence(database).saveState({
          ...change,
          slideQualityStatus: "PASSED",
          qualityRun,
          qualityIssues,
        })
    },
    conflict: "Quality check Project revision changed concurrently",
    otherProject: "Quality check project identity changed during persistence",
  },
  exports: {
    next: { status: "COMPLETED", latestExportId: randomUUID() },
    // The version takes its id from the project, because the store refuses a version that is not
    // the project's `latestExportId`. Staging happens here and not in the save, so the staged
    // files are part of the state that a refused save has to leave behind.
    prepare: ({ database }, { project }) => {
      const { exportVersion, stagedArtifact } = stageExport(project, 1)
      return (change) =>
        new LocalExportPersistence(database).saveState({
          ...change,
          exportVersion: { ...exportVersion, id: String(project.latestExportId) },
          stagedArtifact,
        })
    },
    conflict: "Project changed during export",
    otherProject: "Export project identity changed during persistence",
  },
}

/**
 * The change is used twice: `prepare` builds matching records from it, and the test gets it back
 * to pass to `save`, altered or not. Nothing of the next state is stored yet when this returns.
 */
const prepared = async (storage: Storage, { next, prepare }: Store) => {
  const previousProject = await storage.addProject()
  const project = nextState(previousProject, next)
  const change = { previousProject, project, events: [statusEvent(project)] }
  const save = prepare(storage, change)
  return { change, save }
}

describe.each(Object.entries(stores))("the store of %s", (_, store) => {
  it("saves a project's next state in its row, its folder and its history", async () => {
    using storage = temporaryStorage()
    const { change, save } = await prepared(storage, store)
    await save(change)
    expect(findProject(storage.database, change.project.id)).toEqual(change.project)
    // The file is compared as exact text, so a different order of keys or other spacing would fail
    // as well.
    expect(projectFileText(change.project)).toBe(projectSnapshotText(change.project))
    const events = storage.database.prepare("SELECT id FROM project_events").all()
    // The history may hold further events, since some stores add their own, so only the presence
    // of this one is checked.
    expect(events).toContainEqual({ id: change.events[0]?.id })
  })

  it("changes nothing when another save was faster", async () => {
    using storage = temporaryStorage()
    const { change, save } = await prepared(storage, store)
    // Raises the stored revision behind the back of the change, whose `previousProject` still has
    // the old one. The snapshot `before` is taken afterwards, so the raised revision is part of
    // what must remain.
    storage.database.exec("UPDATE projects SET status_revision = status_revision + 1")
    const before = everythingIn(storage)
    await expect(save(change)).rejects.toThrow(store.conflict)
    expect(everythingIn(storage)).toEqual(before)
  })

  it("takes rows and files back when the last of the rows is refused", async () => {
    using storage = temporaryStorage()
    const { change, save } = await prepared(storage, store)
    // With these events in the history already, appending them again breaks the unique id. The
    // save must then undo whatever it wrote before it came to them.
    for (const event of change.events) appendProjectEvent(storage.database, event)
    const before = everythingIn(storage)
    await expect(save(change)).rejects.toThrow("UNIQUE constraint failed: project_events.id")
    expect(everythingIn(storage)).toEqual(before)
  })

  it("refuses to write into the folder of another project", async () => {
    using storage = temporaryStorage()
    const { change, save } = await prepared(storage, store)
    // A second project lends its folder while the id stays the same, so the path alone gives the
    // reason for the refusal.
    const { projectPath } = await storage.addProject()
    const before = everythingIn(storage)
    await expect(save({ ...change, project: { ...change.project, projectPath } })).rejects.toThrow(store.otherProject)
    expect(everythingIn(storage)).toEqual(before)
  })
})
