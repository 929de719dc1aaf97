import type { ProjectSnapshot, ProjectStatus, WorkflowType } from "@vantelo/contracts/project"
import type { WorkflowRunStatus, WorkflowRunWithSteps } from "@vantelo/contracts/workflowRun"
import type { LocalGeneratedPages } from "../../storage/pages/LocalGeneratedPages.ts"
import { generationRoutes } from "./GenerationWorkflowRunAdapter.ts"
import type { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"

/**
 * The agent draws its pages, and nobody polishes them before the deck is finished: the first version would hold what there is
 * by then, for ever. What its user polishes, no agent draws any more. Between the two the deck is whose who comes first.
 */
export type PageOwner = "agent" | "either" | "user"

export interface PageRecords {
  readonly pages: Pick<LocalGeneratedPages, "hasCalibration" | "pageNumbers">
  readonly workflows: Pick<SqliteWorkflowPersistence, "loadLatestRun">
}

const finished: ReadonlySet<ProjectStatus> = new Set([
  "READY_FOR_REVIEW",
  "EXPORTING",
  "COMPLETED",
  "ARCHIVED",
  // After an export that failed.
  "FAILED",
])

export const pageOwner = async ({ pages, workflows }: PageRecords, project: ProjectSnapshot): Promise<PageOwner> => {
  if (await pages.hasCalibration(project.id)) return "user"
  if (project.pageCount > 0 && finished.has(project.status)) return "either"
  const drawn = (await pages.pageNumbers(project.id)).length
  const latest = await workflows.loadLatestRun(project.id, generationRoutes)
  return lacksOnlyItsCheck(project, drawn, latest) ? "either" : "agent"
}

/** Nobody goes on with a run in these states, unless its user wants it. */
const givenUp: ReadonlySet<WorkflowRunStatus> = new Set(["RETRYABLE_FAILED", "BLOCKED", "FAILED_FATAL"])

/** These are made page by page, as their user has confirmed it. */
const planned: ReadonlySet<WorkflowType> = new Set(["generate-pptx", "beautify-pptx"])

/**
 * Whether all pages of such a deck are drawn, and the agent could not check them. Their user can go on without it:
 * calibration has a check too.
 */
const lacksOnlyItsCheck = (
  { workflowType, status, pageCount }: ProjectSnapshot,
  pages: number,
  latest: WorkflowRunWithSteps | undefined,
): boolean =>
  planned.has(workflowType) &&
  status === "GENERATING" &&
  pages === pageCount &&
  latest?.run.currentStepKey === "quality-check" &&
  givenUp.has(latest.run.status)
