import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { WorkflowRunStatus, WorkflowRunWithSteps } from "@vantelo/contracts/workflowRun"

/** Nobody goes on with a run in these states, unless its user wants it. */
const givenUp: ReadonlySet<WorkflowRunStatus> = new Set(["RETRYABLE_FAILED", "BLOCKED", "FAILED_FATAL"])

/**
 * Whether all pages of a confirmed outline are drawn, and the agent could not check them. Their user can go on without it:
 * calibration has a check too.
 */
export const lacksOnlyItsCheck = (
  { workflowType, status, pageCount }: ProjectSnapshot,
  pages: number,
  latest: WorkflowRunWithSteps | undefined,
): boolean =>
  workflowType === "generate-pptx" &&
  status === "GENERATING" &&
  pages === pageCount &&
  latest?.run.currentStepKey === "quality-check" &&
  givenUp.has(latest.run.status)
