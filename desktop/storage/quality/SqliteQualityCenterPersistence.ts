/*
 * Loads a project with its latest check and that check's issues, marks single warnings as ignored,
 * and gathers the page text needed to mend an issue. `load` and `loadAiFixContext` share one way
 * of reading. Ignoring runs its checks, the update and the event in one transaction. Requests name
 * the project revision and the run that the user saw; when these are out of date, ignoring throws,
 * while the context is undefined.
 */
import { createHash } from "node:crypto"
import { readFile } from "node:fs/promises"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import {
  ignoreQualityWarningRequestSchema,
  isQualityRunCurrent,
  type IgnoreQualityWarningRequest,
  type QualityCenterIssue,
  type QualityRun,
  type RequestQualityIssueAiFix,
} from "@vantelo/contracts/quality"
import { requireArtifactFile } from "../artifactFile.ts"
import { loadProject } from "../loadProject.ts"
import { canonicalProjectFolder } from "../../files/paths.ts"
import { DatabaseStore } from "../DatabaseStore.ts"
import type { ProductDatabase } from "../ProductDatabase.ts"
import { appendProjectEvent } from "../SqliteProjectEventRepository.ts"
import { findProject } from "../SqliteProjectRepository.ts"
import { readTogether, transaction } from "../transaction.ts"
import { findLatestRun, isIssueOfItsSlide, issueTable } from "./qualityTables.ts"

export interface QualityCenterState {
  readonly project: ProjectSnapshot
  /** The project's latest check. */
  readonly run?: QualityRun
  /** Errors first; within them and the others those of the whole deck, then by page. */
  readonly issues: readonly QualityCenterIssue[]
}

/**
 * `eventId` and `at` come from the caller and aren't part of the parsed request. `at` dates both
 * the issue's change and the event.
 */
export interface IgnoredWarning extends IgnoreQualityWarningRequest {
  readonly eventId: string
  readonly at: string
}

/** What the agent has to know to mend one issue. Issues of the whole deck have no SVG: digest and text are empty. */
export interface AiFixContext {
  readonly project: ProjectSnapshot
  readonly run: QualityRun
  readonly issue: QualityCenterIssue
  readonly sourceDigest: string
  readonly svg: string
}

/** 10 MiB. */
const MAX_SLIDE_SIZE = 10 * 2 ** 20

/** The latest check of each project, as its user works through it. */
export class SqliteQualityCenterPersistence extends DatabaseStore {
  async load(projectId: string): Promise<QualityCenterState | undefined> {
    return readTogether(this.database, () => this.#loadNow(projectId))
  }

  #loadNow(projectId: string): QualityCenterState | undefined {
    const project = loadProject(this.database, projectId)
    if (!project) return undefined
    const run = findLatestRun(this.database, projectId)
    // A project without a check still has a state, with no `run`; undefined is kept for an unknown
    // project.
    if (!run) return { project, issues: [] }
    // `severity <> 'error'` is 0 for errors and 1 for the rest. SQLite sorts NULL first, so issues
    // without a page precede page 1, and `id` settles ties.
    const issues = this.database
      .prepare("SELECT * FROM quality_issues WHERE run_id = ? ORDER BY severity <> 'error', page_index, id")
      .all(run.id)
    return { project, run, issues: issues.map(issueTable.fromRow) }
  }

  async ignoreWarning({ eventId, at, ...input }: IgnoredWarning): Promise<void> {
    const request = ignoreQualityWarningRequestSchema.parse(input)
    transaction(this.database, () => {
      // Checked inside the transaction, as a check made before it could be outdated by the time of
      // the update.
      const project = requireIgnorable(this.database, request)
      this.database
        .prepare("UPDATE quality_issues SET resolution = 'IGNORED', updated_at = ? WHERE id = ?")
        .run(at, request.issueId)
      appendProjectEvent(this.database, {
        id: eventId,
        projectId: project.id,
        sessionId: project.sessionId,
        eventType: "quality.warning.ignored",
        stage: project.status,
        status: "completed",
        payload: { qualityRunId: request.runId, issueId: request.issueId },
        createdAt: at,
      })
    })
  }

  /** None if the issue is no longer part of the latest check of this revision. */
  async loadAiFixContext(request: RequestQualityIssueAiFix): Promise<AiFixContext | undefined> {
    // An unknown project yields the empty object, so the three values are undefined, undefined and
    // [].
    const { project, run, issues = [] } = (await this.load(request.projectId)) ?? {}
    const issue = issues.find(({ id }) => id === request.issueId)
    if (!project || !run || !issue) return undefined
    // Unlike `requireIgnorable`, this doesn't ask whether the run is current, so issues of a
    // failed run get a context too.
    if (project.statusRevision !== request.projectRevision || run.id !== request.runId) return undefined
    if (!issue.slideId) return { project, run, issue, sourceDigest: "", svg: "" }
    if (!isIssueOfItsSlide(this.database, issue)) throw new Error("Quality issue does not match its Slide source")
    const svg = await readSlide(project, `svg_output/${issue.file}`)
    return { project, run, issue, sourceDigest: createHash("sha256").update(svg).digest("hex"), svg }
  }
}

/** Fails unless the warning still stands as the user saw it. */
const requireIgnorable = (database: ProductDatabase, request: IgnoreQualityWarningRequest): ProjectSnapshot => {
  const project = findProject(database, request.projectId)
  // A missing project gives undefined, which equals no revision, so it fails here as stale and
  // `project` is known to exist below.
  if (project?.statusRevision !== request.projectRevision) throw new Error("Quality warning Project revision is stale")
  const run = findLatestRun(database, project.id)
  // Being the latest run isn't enough: a FAILED run of revision 5 is refused for a COMPLETED
  // project at 7.
  if (run?.id !== request.runId || !isQualityRunCurrent(run, project.statusRevision, project.status)) {
    throw new Error("Quality warning does not belong to the current Run")
  }
  const issue = database
    .prepare(
      "SELECT severity, resolution, updated_at FROM quality_issues WHERE id = ? AND run_id = ? AND project_id = ?",
    )
    .get(request.issueId, run.id, project.id)
  if (issue?.["severity"] !== "warning" || issue["resolution"] !== "OPEN") {
    throw new Error("Only an open warning in the current Quality Run can be ignored")
  }
  // Compared as text, so the caller must hand back the very string it loaded.
  if (issue["updated_at"] !== request.expectedUpdatedAt) throw new Error("Quality warning changed concurrently")
  return project
}

const readSlide = async ({ projectPath }: ProjectSnapshot, source: string): Promise<string> => {
  const failure = "Quality issue Slide source is invalid"
  const { path, size } = requireArtifactFile(await canonicalProjectFolder(projectPath), "svg_output", source, failure)
  // Checked before reading, so that an oversized file isn't loaded into memory.
  if (size > MAX_SLIDE_SIZE) throw new Error(failure)
  return readFile(path, "utf8")
}
