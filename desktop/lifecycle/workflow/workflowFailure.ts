import type { WorkflowFailureClass, WorkflowResumeAction } from "@vantelo/contracts/workflowRun"
import type { OwnedStep, StepFailure, StepFailureStatus } from "./SqliteWorkflowPersistence.ts"

type Rule = readonly [WorkflowFailureClass, WorkflowResumeAction, automatic?: boolean]

const rules: Readonly<Record<string, Rule>> = {
  MODEL_RATE_LIMITED: ["TRANSIENT", "AUTO_RETRY", true],
  WORKFLOW_STALLED: ["TRANSIENT", "AUTO_RETRY", true],
  MODEL_NETWORK_ERROR: ["INPUT_INVALID", "RETRY_STEP"],
  MODEL_OUT_OF_CREDIT: ["INPUT_INVALID", "RETRY_STEP"],
  MODEL_REFUSED: ["INPUT_INVALID", "RETRY_STEP"],
  MODEL_LACKS_TOOLS: ["INPUT_INVALID", "RETRY_STEP"],
  SESSION_DISCONNECTED: ["INPUT_INVALID", "RETRY_STEP"],
  AGENT_DECLINED: ["INPUT_INVALID", "RETRY_STEP"],
  MODEL_OUTPUT_INVALID: ["INPUT_INVALID", "RETRY_STEP"],
  PAGE_REFUSED: ["INPUT_INVALID", "RETRY_STEP"],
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

/** How long each automatic retry waits, in milliseconds. After the last one its user has to want another. */
const retryDelays = [5_000, 30_000, 120_000] as const

const statusOf: Readonly<Record<WorkflowFailureClass, StepFailureStatus>> = {
  TRANSIENT: "FAILED_FATAL",
  INPUT_INVALID: "RETRYABLE_FAILED",
  USER_ACTION_REQUIRED: "BLOCKED",
  RUNTIME_UNAVAILABLE: "BLOCKED",
  INTEGRITY_FAILURE: "FAILED_FATAL",
  INTERNAL: "FAILED_FATAL",
}

export interface FailedAttempt {
  readonly failureCode: string
  readonly message: string
  readonly failedAt: string
  /** How often the workflow worker has tried again by itself, where it does that. */
  readonly retries?: number | undefined
}

/**
 * What a failure means for its step, and what brings it forward. A code that nobody knows has no text for the user either,
 * and counts as an internal error.
 */
export const failedStep = ({
  failureCode: told,
  message: failureMessage,
  failedAt,
  retries = Infinity,
}: FailedAttempt): Omit<StepFailure, keyof OwnedStep> => {
  const failureCode = Object.hasOwn(rules, told) ? told : "INTERNAL_ERROR"
  const [failureClass, resumeAction, isTransient = false] = rules[failureCode] as Rule
  const failure = { failureCode, failureClass, failureMessage, failedAt }
  if (!isTransient) return { ...failure, status: statusOf[failureClass], resumeAction }
  const delay = retryDelays[retries]
  if (delay === undefined) return { ...failure, status: "RETRYABLE_FAILED", resumeAction: "RETRY_STEP" }
  const nextRetryAt = new Date(Date.parse(failedAt) + delay).toISOString()
  return { ...failure, status: "RETRY_WAIT", resumeAction, nextRetryAt }
}
