/*
 * Stores a project's sources together with the project change and events that go with them. A save
 * parses its input, checks it against a list of relations and then hands the change to
 * `dualWrite`, with the source rows written in the `beforeSnapshot` callback. Updates of existing
 * rows carry conditions on the state the caller expects, and an update that finds no such row
 * throws, which abandons the whole change. The relations judge the input alone; the conditions
 * catch what has happened in the database meanwhile.
 */
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { projectSourceRecordSchema, type ProjectSourceRecord } from "@vantelo/contracts/projectSource"
import { dualWrite, dualWriteRules } from "../dualWrite.ts"
import { loadProject } from "../loadProject.ts"
import { DatabaseStore } from "../DatabaseStore.ts"
import type { ProductDatabase } from "../ProductDatabase.ts"
import { isSameProject, requireProjectId } from "../projectIdentity.ts"
import { hasOwnEvents, parseStateChange, type ProjectStateChange } from "../ProjectStateChange.ts"
import { recordTable } from "../recordTable.ts"
import { changeRows } from "../rows.ts"
import { requireRelations, type Relations } from "../requireRelations.ts"

export interface SourceImport extends ProjectStateChange {
  /** The new ones. Without any, the change is a removal. */
  readonly sources: readonly ProjectSourceRecord[]
  /** Existing sources in their new state: those that the new ones replace, or those that are removed. */
  readonly replacedSources?: readonly ProjectSourceRecord[] | undefined
}

/**
 * Both records must have the same id. The earlier one supplies the status and time that the row
 * must still have when the result is saved.
 */
export interface SourceAnalysis extends ProjectStateChange {
  /** The record that the analysis started from. */
  readonly previousSource: ProjectSourceRecord
  readonly source: ProjectSourceRecord
}

/**
 * Serves both directions, `insert` and `fromRow`. Names differ in more than case for `kind`, which
 * is stored as `type`; the three flags are booleans in the record and 0 or 1 in the row.
 */
const sourceTable = recordTable("sources", projectSourceRecordSchema, {
  id: "id",
  project_id: "projectId",
  name: "name",
  original_path: "originalPath",
  project_path: "projectPath",
  type: "kind",
  size: "size",
  status: "status",
  enabled: ["enabled", "flag"],
  is_primary: ["primary", "flag"],
  closed_corpus: ["closedCorpus", "flag"],
  summary: "summary",
  conversion_path: "conversionPath",
  failure_code: "failureCode",
  created_at: "createdAt",
  updated_at: "updatedAt",
})

/** The documents that a deck is made from. Their rows are never deleted, only disabled. */
export class LocalStandardSourcePersistence extends DatabaseStore {
  async loadProject(projectId: string): Promise<ProjectSnapshot | undefined> {
    return loadProject(this.database, projectId)
  }

  /** All of the project's sources, disabled ones too, in the order of their import. */
  async list(projectId: string): Promise<ProjectSourceRecord[]> {
    requireProjectId(projectId)
    // Times are ISO 8601 text, so they sort by time as long as they share one format and zone. The
    // id settles the order of sources with equal times.
    const rows = this.database.prepare("SELECT * FROM sources WHERE project_id = ? ORDER BY created_at, id")
    return rows.all(projectId).map(sourceTable.fromRow)
  }

  /** Records an import, a replacement or a removal. The files have been copied before. */
  async saveImports(input: SourceImport): Promise<void> {
    const change = parseStateChange(input)
    const sources = input.sources.map((source) => projectSourceRecordSchema.parse(source))
    const replacedSources = (input.replacedSources ?? []).map((source) => projectSourceRecordSchema.parse(source))
    // Passes the parsed list rather than the optional input, so the relations can count on an
    // array even when nothing is replaced.
    requireRelations(importRelations, { ...change, sources, replacedSources })
    // A removal is allowed only until an analysis has succeeded, so a READY source stays. A
    // replacement asks instead that the old source is still primary, whatever its status. The text
    // goes into the SQL as it is, so it must remain one of these constants.
    const condition = sources.length === 0 ? "status IN ('IMPORTED', 'FAILED')" : "is_primary = 1"
    await dualWrite(this.database, dualWriteRules.source, {
      ...change,
      beforeSnapshot: () => {
        for (const source of replacedSources) disableSource(this.database, source, condition)
        for (const source of sources) {
          // What only an analysis may find out is left out.
          sourceTable.insert(this.database, { ...source, conversionPath: undefined, failureCode: undefined })
        }
      },
    })
  }

  async saveAnalysis(input: SourceAnalysis): Promise<void> {
    const change = parseStateChange(input)
    const previousSource = projectSourceRecordSchema.parse(input.previousSource)
    const source = projectSourceRecordSchema.parse(input.source)
    requireRelations(analysisRelations, { ...change, previousSource, source })
    await dualWrite(this.database, dualWriteRules.source, {
      ...change,
      // The check for a stale source runs inside this callback, so its error also keeps the new
      // project state from being saved.
      beforeSnapshot: () => updateAnalysis(this.database, previousSource, source),
    })
  }
}

/**
 * Each predicate returns true when its rule holds or doesn't apply. A CREATED project at revision
 * 0 must become IMPORTING at 1; one that is already IMPORTING at 1 must stay so at 1. An input
 * without new or replaced sources is refused, since it would be neither an import nor a removal.
 */
const importRelations: Relations<SourceImport & { readonly replacedSources: readonly ProjectSourceRecord[] }> = [
  [
    "Source import changed the Project identity",
    ({ previousProject, project }) => isSameProject(previousProject, project),
  ],
  [
    "Source records belong to another Project",
    ({ project, sources, replacedSources }) =>
      sources.length + replacedSources.length > 0 && sources.every(({ projectId }) => projectId === project.id),
  ],
  [
    "Replaced Source records are invalid",
    ({ project, replacedSources }) =>
      replacedSources.every(
        ({ projectId, status, enabled, primary }) =>
          projectId === project.id && status === "DISABLED" && !enabled && !primary,
      ),
  ],
  [
    "Source removal requires an importing standard Project and matching events",
    ({ previousProject, sources, replacedSources, events }) =>
      sources.length > 0 ||
      (["generate-pptx", "fill-native-pptx"].includes(previousProject.workflowType) &&
        (previousProject.status === "IMPORTING" || previousProject.status === "ANALYZING") &&
        replacedSources.every(isNamedBy(events, "source.removed"))),
  ],
  [
    "First source import must advance the Project to IMPORTING",
    ({ previousProject, project }) =>
      previousProject.status !== "CREATED" ||
      (project.status === "IMPORTING" && project.statusRevision === previousProject.statusRevision + 1),
  ],
  [
    "Additional source import changed the Project status revision",
    ({ previousProject, project }) =>
      (previousProject.status !== "IMPORTING" && previousProject.status !== "ANALYZING") ||
      (project.status === previousProject.status && project.statusRevision === previousProject.statusRevision),
  ],
  ["Source events belong to another Project or Session", (change) => hasOwnEvents(change, change.sources.length)],
  [
    "Every Source record requires a matching import event",
    ({ sources, events }) => sources.every(isNamedBy(events, "source.imported")),
  ],
]

/**
 * `source.projectId` is checked here because the update later uses it to find the row. At least
 * the event of the new state has to come along; an empty list is refused.
 */
const analysisRelations: Relations<SourceAnalysis> = [
  [
    "Source analysis changed the Project or Source identity",
    ({ previousProject, project, previousSource, source }) =>
      previousProject.id === project.id && previousSource.id === source.id && source.projectId === project.id,
  ],
  [
    "Source analysis changed the Project path",
    ({ previousProject, project }) => isSameProject(previousProject, project),
  ],
  ["Source analysis events belong to another Project or Session", (change) => hasOwnEvents(change, 1)],
]

/**
 * Takes the events first and returns a test for one record, ready for `every`. The type counts
 * too: an import event doesn't vouch for a removal.
 */
const isNamedBy =
  (events: ProjectStateChange["events"], eventType: "source.imported" | "source.removed") =>
  ({ id }: ProjectSourceRecord) =>
    events.some((event) => event.eventType === eventType && event.payload["sourceId"] === id)

/**
 * Takes only the id, project and time from the record; other differences from the row, such as a
 * new name, aren't stored. `enabled = 1` makes a second removal of the same source fail.
 */
const disableSource = (database: ProductDatabase, source: ProjectSourceRecord, condition: string) => {
  const { changes } = database
    .prepare(
      `UPDATE sources SET status = 'DISABLED', enabled = 0, is_primary = 0, updated_at = ?
       WHERE id = ? AND project_id = ? AND enabled = 1 AND ${condition}`,
    )
    .run(source.updatedAt, source.id, source.projectId)
  // The id is the primary key, so the count is 1 or 0, and 0 means that the row is gone or no
  // longer meets the conditions.
  if (changes !== 1) throw new Error("Source changed during removal or replacement")
}

const updateAnalysis = (database: ProductDatabase, previous: ProjectSourceRecord, source: ProjectSourceRecord) => {
  // Absent values become null, so a successful analysis clears the failure code that an earlier
  // one left.
  const { id, projectId, status, summary = null, conversionPath = null, failureCode = null, updatedAt } = source
  // Only these five columns change; a different name or flag in the analysed record has no effect.
  // If the analysis started from a row last updated at 08:00 and the row now says 09:00, the
  // condition matches nothing and the late result is dropped.
  const changes = changeRows(
    database,
    "sources",
    { status, summary, conversion_path: conversionPath, failure_code: failureCode, updated_at: updatedAt },
    "id = ? AND project_id = ? AND status = ? AND updated_at = ?",
    [id, projectId, previous.status, previous.updatedAt],
  )
  if (changes !== 1) throw new Error("Source changed during analysis")
}
