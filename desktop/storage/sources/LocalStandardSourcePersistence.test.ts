/*
 * Runs the source store against temporary storage and checks what it saves, what it refuses and
 * that a refusal leaves no trace. The helpers build sound changes, which the tests then save or
 * spoil in one respect. Changes form a chain: each starts from the project state that the previous
 * one saved, so `imported.project` and `replaced.project` are handed on as the next starting
 * point.
 */
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { ProjectSourceRecord } from "@vantelo/contracts/projectSource"
import { describe, expect, it } from "vitest"
import { LocalStandardSourcePersistence, type SourceImport } from "./LocalStandardSourcePersistence.ts"
import { everythingIn, sourceOf } from "../testing/exampleRecords.ts"
import { nextState, statusEvent, temporaryStorage } from "../testing/temporaryStorage.ts"

/**
 * The store matches an event to its source by `payload.sourceId`, so that is all the payload needs
 * here.
 */
const sourceEvent = (project: ProjectSnapshot, eventType: string, { id }: ProjectSourceRecord) =>
  statusEvent(project, { eventType, payload: { sourceId: id } })

/** A further import into a project that has begun to import. */
const importOf = (previousProject: ProjectSnapshot, ...sources: ProjectSourceRecord[]): SourceImport => {
  // Keeps the status revision, because a further import may not change it. `nextState` without
  // this override is one of the refused cases below.
  const project = nextState(previousProject, { statusRevision: previousProject.statusRevision })
  return {
    previousProject,
    project,
    sources,
    events: sources.map((source) => sourceEvent(project, "source.imported", source)),
  }
}

/**
 * Changes just the four fields that the store writes when it disables a row, so the result serves
 * both as input and as the record expected from `list`.
 */
const disabled = (source: ProjectSourceRecord): ProjectSourceRecord => ({
  ...source,
  status: "DISABLED",
  enabled: false,
  primary: false,
  updatedAt: "2026-03-02T09:00:00Z",
})

/**
 * With no sources given, `importOf` yields empty `sources`, which makes the change a removal, and
 * no events, so the event is put in here.
 */
const removalOf = (previousProject: ProjectSnapshot, source: ProjectSourceRecord): SourceImport => {
  const change = importOf(previousProject)
  const events = [sourceEvent(change.project, "source.removed", source)]
  return { ...change, replacedSources: [disabled(source)], events }
}

const importingProject = async (
  storage: ReturnType<typeof temporaryStorage>,
  fields: Partial<ProjectSnapshot> = {},
) => {
  // `fields` come last, so a case can start from another status or workflow type.
  const project = await storage.addProject({ status: "IMPORTING", statusRevision: 1, ...fields })
  return { project, store: new LocalStandardSourcePersistence(storage.database) }
}

describe("a project's sources", () => {
  it("come back as they were imported, in order, without what only an analysis can know", async () => {
    using storage = temporaryStorage()
    const { project, store } = await importingProject(storage)
    const first = sourceOf(project, { closedCorpus: true, summary: "Results" })
    const second = sourceOf(project, { primary: false, createdAt: "2026-03-02T09:00:00Z" })
    const conversionPath = `analysis/sources/${second.id}.md`
    // The later source is saved first and with a conversion path. `list` must still put it second,
    // by its creation time, and without the path, which an import doesn't store.
    await store.saveImports(importOf(project, { ...second, conversionPath }, first))
    expect(await store.list(project.id)).toEqual([first, second])
    await expect(store.list(" ")).rejects.toThrow("Project ID is required")
  })

  it("are replaced while they are primary, and removed while nobody has read them", async () => {
    using storage = temporaryStorage()
    const { project, store } = await importingProject(storage)
    const old = sourceOf(project)
    const imported = importOf(project, old)
    await store.saveImports(imported)
    const replacement = sourceOf(project, { createdAt: "2026-03-02T09:00:00Z" })
    // A replacement needs no "source.removed" event; the import event of the new source is enough.
    // A removal, as in the next change, does need one.
    const replaced = { ...importOf(imported.project, replacement), replacedSources: [disabled(old)] }
    await store.saveImports(replaced)
    expect(await store.list(project.id)).toEqual([disabled(old), replacement])
    await store.saveImports(removalOf(replaced.project, replacement))
    expect(await store.list(project.id)).toEqual([disabled(old), disabled(replacement)])
  })

  it("stay when somebody has changed them before their removal or replacement", async () => {
    using storage = temporaryStorage()
    const { project, store } = await importingProject(storage)
    // Not being primary is what stops the replacement, while the status READY set below is what
    // stops the removal. The two changes fail on different conditions with the same message.
    const source = sourceOf(project, { primary: false })
    const imported = importOf(project, source)
    await store.saveImports(imported)
    const replacement = { ...importOf(imported.project, sourceOf(project)), replacedSources: [disabled(source)] }
    storage.database.exec("UPDATE sources SET status = 'READY'")
    // Compared again after both failures, to show that a refused source change doesn't leave the
    // new source, project state or events behind.
    const before = everythingIn(storage)
    const failure = "Source changed during removal or replacement"
    await expect(store.saveImports(replacement)).rejects.toThrow(failure)
    await expect(store.saveImports(removalOf(imported.project, source))).rejects.toThrow(failure)
    expect(everythingIn(storage)).toEqual(before)
  })

  const removalRefused = "Source removal requires an importing standard Project and matching events"
  // Each case gives the expected message, the fields of the stored project and a function that
  // spoils a sound import. In the last case the number of events is right, one for one source, but
  // the event names another source's id.
  const wrongImports: ReadonlyArray<
    readonly [string, Partial<ProjectSnapshot>, (project: ProjectSnapshot) => Partial<SourceImport>]
  > = [
    ["Source records belong to another Project", {}, () => ({ sources: [] })],
    [
      "Source records belong to another Project",
      {},
      (project) => ({ sources: [sourceOf({ ...project, id: "another" })] }),
    ],
    ["Replaced Source records are invalid", {}, (project) => ({ replacedSources: [sourceOf(project)] })],
    [removalRefused, { workflowType: "quick-generate" }, (project) => removalOf(project, sourceOf(project))],
    [removalRefused, { status: "WAITING_STRATEGY_CONFIRMATION" }, (project) => removalOf(project, sourceOf(project))],
    [removalRefused, {}, (project) => ({ ...removalOf(project, sourceOf(project)), events: [] })],
    [
      "First source import must advance the Project to IMPORTING",
      { status: "CREATED" },
      (project) => ({ project: nextState(project) }),
    ],
    [
      "Additional source import changed the Project status revision",
      {},
      (project) => ({ project: nextState(project) }),
    ],
    [
      "Source events belong to another Project or Session",
      {},
      (project) => ({ sources: [sourceOf(project), sourceOf(project)] }),
    ],
    [
      "Every Source record requires a matching import event",
      {},
      (project) => ({ events: [sourceEvent(project, "source.imported", sourceOf(project))] }),
    ],
  ]
  it.each(wrongImports)("are refused with %j for a project with %o", async (failure, fields, spoil) => {
    using storage = temporaryStorage()
    const { project, store } = await importingProject(storage, fields)
    // The spoiled parts replace those of a sound import of one source; a part that the case
    // doesn't return stays sound.
    const change = { ...importOf(project, sourceOf(project)), ...spoil(project) }
    await expect(store.saveImports(change)).rejects.toThrow(failure)
    expect(await store.list(project.id)).toEqual([])
  })

  it("take the result of an analysis that started from their current state", async () => {
    using storage = temporaryStorage()
    const { project, store } = await importingProject(storage)
    const previousSource = sourceOf(project)
    const imported = importOf(project, previousSource)
    await store.saveImports(imported)
    const previousProject = imported.project
    const next = nextState(previousProject, { status: "ANALYZING" })
    const source: ProjectSourceRecord = {
      ...previousSource,
      status: "READY",
      summary: "Results",
      conversionPath: `analysis/sources/${previousSource.id}.md`,
      updatedAt: "2026-03-02T09:00:00Z",
    }
    const analysis = { previousProject, project: next, previousSource, source, events: [statusEvent(next)] }
    // A fresh record has an id of its own, so it can't be the result for `previousSource`.
    const other = { ...analysis, source: sourceOf(project) }
    await expect(store.saveAnalysis(other)).rejects.toThrow("changed the Project or Source identity")
    await expect(store.saveAnalysis({ ...analysis, events: [] })).rejects.toThrow("events belong to another Project")
    // Succeeds from the same starting state after two refusals, so those can't have moved the
    // project or the source on.
    await store.saveAnalysis(analysis)
    expect(await store.list(project.id)).toEqual([source])
    // The project part is in order, going from `next` to the state after it. Only `previousSource`
    // is out of date: the row is READY with a new time by now, so the update finds no row. The
    // project must then stay at `next`.
    const late = { ...analysis, previousProject: next, project: nextState(next), events: [statusEvent(next)] }
    await expect(store.saveAnalysis(late)).rejects.toThrow("Source changed during analysis")
    expect(await store.loadProject(project.id)).toEqual(next)
  })
})
