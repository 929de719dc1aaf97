import type { WorkflowFailureClass, WorkflowResumeAction } from "@vantelo/contracts/workflowRun"
import type { StepFailureStatus } from "./SqliteWorkflowPersistence.ts"

/** What a failure means for its step, and what brings it forward. */
export interface WorkflowFailurePolicy {
  readonly code: string
  readonly failureClass: WorkflowFailureClass
  readonly action: WorkflowResumeAction
  /** Whether the step is tried again without the user. */
  readonly automatic: boolean
}

type Rule = readonly [WorkflowFailureClass, WorkflowResumeAction, automatic?: boolean]

const rules: Readonly<Record<string, Rule>> = {
  MODEL_RATE_LIMITED: ["TRANSIENT", "AUTO_RETRY", true],
  WORKFLOW_STALLED: ["TRANSIENT", "AUTO_RETRY", true],
  MODEL_NETWORK_ERROR: ["INPUT_INVALID", "RETRY_STEP"],
  MODEL_REFUSED: ["INPUT_INVALID", "RETRY_STEP"],
  SESSION_DISCONNECTED: ["INPUT_INVALID", "RETRY_STEP"],
  AGENT_DECLINED: ["INPUT_INVALID", "RETRY_STEP"],
  MODEL_OUTPUT_INVALID: ["INPUT_INVALID", "RETRY_STEP"],
  REQUIRED_CONFIRMATION_MISSING: ["USER_ACTION_REQUIRED", "PROVIDE_INPUT"],
  REQUIRED_ASSET_MISSING: ["USER_ACTION_REQUIRED", "PROVIDE_INPUT"],
  QUALITY_BLOCKED: ["USER_ACTION_REQUIRED", "PROVIDE_INPUT"],
  EXPORT_FAILED: ["INPUT_INVALID", "RETRY_STEP"],
  DISK_FULL: ["INPUT_INVALID", "RETRY_STEP"],
  RUNTIME_UNAVAILABLE: ["RUNTIME_UNAVAILABLE", "RESUME_STEP"],
  WORKFLOW_RESUME_UNSUPPORTED: ["INPUT_INVALID", "RETRY_STEP"],
  ARTIFACT_DIGEST_MISMATCH: ["INTEGRITY_FAILURE", "EXPORT_DIAGNOSTICS"],
  TEMPLATE_SOURCE_INVALID: ["INPUT_INVALID", "RETRY_STEP"],
  INTERNAL_ERROR: ["INPUT_INVALID", "RETRY_STEP"],
  CALIBRATION_PROPOSAL_FAILED: ["INPUT_INVALID", "RETRY_STEP"],
  NATIVE_FILL_FAILED: ["INPUT_INVALID", "RETRY_STEP"],
  CONTENT_TOO_LONG: ["INPUT_INVALID", "RETRY_STEP"],
  DOCUMENT_UNREADABLE: ["INPUT_INVALID", "RETRY_STEP"],
}

/** A code that nobody knows has no text for the user either, and counts as an internal error. */
export const classifyWorkflowFailure = (failureCode: string): WorkflowFailurePolicy => {
  const code = Object.hasOwn(rules, failureCode) ? failureCode : "INTERNAL_ERROR"
  const [failureClass, action, automatic = false] = rules[code] as Rule
  return { code, failureClass, action, automatic }
}

const retryDelays = [5_000, 30_000, 120_000] as const

/** How long the automatic retry after this attempt waits, in milliseconds. Nothing when there have been enough. */
export const workflowRetryDelayMs = (attempt: number): number | undefined => retryDelays[attempt - 1]

const statusOf: Readonly<Record<WorkflowFailureClass, StepFailureStatus>> = {
  TRANSIENT: "FAILED_FATAL",
  INPUT_INVALID: "RETRYABLE_FAILED",
  USER_ACTION_REQUIRED: "BLOCKED",
  RUNTIME_UNAVAILABLE: "BLOCKED",
  INTEGRITY_FAILURE: "FAILED_FATAL",
  INTERNAL: "FAILED_FATAL",
}

export const workflowFailureStatus = (
  { automatic, failureClass }: WorkflowFailurePolicy,
  delay: number | undefined,
): StepFailureStatus => {
  if (automatic) return delay === undefined ? "RETRYABLE_FAILED" : "RETRY_WAIT"
  return statusOf[failureClass]
}
