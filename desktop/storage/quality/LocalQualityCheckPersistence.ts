/*
 * Stores each step of a quality check as a change of the project with its events, and for the last
 * step also the run, its issues and a status at every slide. Whatever can be checked from the
 * input alone is checked first. What depends on stored slides is checked inside the dual write,
 * where throwing undoes all that was written. A step without a result uses the same method and
 * leaves the run and issues out.
 */
import type { GeneratedSlide } from "@vantelo/contracts/generatedSlide"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import {
  countOf,
  qualityCenterIssueSchema,
  qualityRunSchema,
  type QualityCenterIssue,
  type QualityRun,
} from "@vantelo/contracts/quality"
import { dualWrite, dualWriteRules } from "../dualWrite.ts"
import { slideTable } from "../pages/slideTable.ts"
import { DatabaseStore } from "../DatabaseStore.ts"
import type { ProductDatabase } from "../ProductDatabase.ts"
import { isSameProject, requireProjectId } from "../projectIdentity.ts"
import { hasOwnEvents, parseStateChange, type ProjectStateChange } from "../ProjectStateChange.ts"
import { requireRelations, type Relations } from "../requireRelations.ts"
import { isIssueOfItsSlide, issueTable, runTable } from "./qualityTables.ts"

export interface QualityStateChange extends ProjectStateChange {
  /** The result for the deck, noted at each of its slides. */
  readonly slideQualityStatus?: QualityRun["status"] | undefined
  /** A run comes with all of its issues, even if it has none. */
  readonly qualityRun?: QualityRun | undefined
  readonly qualityIssues?: readonly QualityCenterIssue[] | undefined
}

/**
 * A result after `parseBundle`: both parts are there, where `QualityStateChange` still allows one
 * without the other.
 */
interface QualityBundle {
  readonly run: QualityRun
  readonly issues: readonly QualityCenterIssue[]
}

/** Saves the states of a quality check, and in the end its result. */
export class LocalQualityCheckPersistence extends DatabaseStore {
  /**
   * Each row has to pass the schema of a generated slide, so a single slide with the status
   * `PENDING` makes the call fail. The id settles the order of rows with an equal page index.
   */
  async listSlides(projectId: string): Promise<GeneratedSlide[]> {
    requireProjectId(projectId)
    const rows = this.database.prepare("SELECT * FROM slides WHERE project_id = ? ORDER BY page_index, id")
    return rows.all(projectId).map(slideTable.fromRow)
  }

  async saveState(input: QualityStateChange): Promise<void> {
    const change = parseStateChange(input)
    requireRelations(relations, change)
    // Read from `input`, since `change` is typed only as the state change without a result.
    const bundle = parseBundle(input)
    if (bundle) requireRelations(bundleRelations, { ...bundle, project: change.project })
    const { slideQualityStatus } = input
    await dualWrite(this.database, dualWriteRules.quality, {
      ...change,
      // The slide status doesn't depend on the run: either can be saved without the other.
      beforeSnapshot: () => {
        if (slideQualityStatus) markSlides(this.database, change.project, slideQualityStatus)
      },
      // If an issue is refused here, the slide marks from `beforeSnapshot` are undone too.
      afterEvents: () => {
        if (bundle) insertBundle(this.database, bundle)
      },
    })
  }
}

const parseBundle = ({ qualityRun, qualityIssues }: QualityStateChange): QualityBundle | undefined => {
  // An empty list counts as given, since an empty array is truthy. So a run with `[]` is a result
  // without issues, while a run with `undefined` is an error.
  if (!qualityRun && !qualityIssues) return undefined
  if (!qualityRun || !qualityIssues) throw new Error("Quality Run and issues must be persisted together")
  return {
    run: qualityRunSchema.parse(qualityRun),
    issues: qualityIssues.map((issue) => qualityCenterIssueSchema.parse(issue)),
  }
}

/**
 * An empty list of events has an entry of its own, so it gets its own message and not the one
 * about another project.
 */
const relations: Relations<ProjectStateChange> = [
  [
    "Quality check project identity changed during persistence",
    ({ previousProject, project }) => isSameProject(previousProject, project),
  ],
  ["Quality check state requires at least one ProjectEvent", ({ events }) => events.length > 0],
  ["Quality check event belongs to another Project or Session", (change) => hasOwnEvents(change, 1)],
]

/**
 * Issues are compared with the run and the run with the project, which together tie each issue to
 * the project. Only errors and warnings are counted: three errors, one warning and one info fit a
 * run with the counts 3 and 1.
 */
const bundleRelations: Relations<QualityBundle & { readonly project: ProjectSnapshot }> = [
  [
    "Quality Run does not match the persisted Project revision",
    ({ run, project }) => run.projectId === project.id && run.projectRevision === project.statusRevision,
  ],
  ["Quality Run requires a reviewable Project", ({ project }) => project.status === "READY_FOR_REVIEW"],
  [
    "Quality issue belongs to another Run or Project",
    ({ run, issues }) => issues.every(({ runId, projectId }) => runId === run.id && projectId === run.projectId),
  ],
  [
    "Quality Run counts do not match its issues",
    ({ run, issues }) => countOf(issues, "error") === run.errorCount && countOf(issues, "warning") === run.warningCount,
  ],
]

const markSlides = (
  database: ProductDatabase,
  { id, pageCount, updatedAt }: ProjectSnapshot,
  status: QualityRun["status"],
) => {
  const { changes } = database
    .prepare("UPDATE slides SET quality_status = ?, updated_at = ? WHERE project_id = ?")
    .run(status, updatedAt, id)
  // The update reaches all slides of the project, so the number of changed rows is the number of
  // slides. With three slides and a page count of 4 it throws, and the three marks are rolled
  // back.
  if (changes !== pageCount) throw new Error("Slide quality update requires the complete project roster")
}

const insertBundle = (database: ProductDatabase, { run, issues }: QualityBundle) => {
  // The run goes in before its issues, which refer to it by `runId`.
  runTable.insert(database, run)
  for (const issue of issues) {
    // An issue without a `slideId` concerns the deck and has no location to compare. The others
    // are compared with the stored slide, which the input alone can't show.
    if (issue.slideId && !isIssueOfItsSlide(database, issue)) {
      throw new Error("Quality issue does not match its persisted Slide location")
    }
    issueTable.insert(database, issue)
  }
}
