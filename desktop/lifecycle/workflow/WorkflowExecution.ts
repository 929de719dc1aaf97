import type { WorkflowRunRecord } from "@vantelo/contracts/workflowRun"
import type { StepReference } from "./SqliteWorkflowPersistence.ts"

export interface WorkflowExecutionResult {
  readonly outputDigest: string
  /** The step has made what the whole run was for: those after it aren't needed. */
  readonly terminateRun?: boolean
}

/** A step under way. */
export interface WorkflowExecution {
  readonly cancel?: () => Promise<void>
  readonly completion?: Promise<WorkflowExecutionResult>
  /** Another component of this application does the work; only its lease is to be kept. */
  readonly passive?: boolean
  /** Whether the agent is at work on it although nothing has come of it for a while. A page can take minutes to write. */
  readonly isWorking?: () => Promise<boolean>
}

/** Knows how the steps of each route are done. */
export interface WorkflowExecutionPort {
  /** Fails when the project's files are no longer those that its records tell of. */
  readonly validateCheckpoint: (run: WorkflowRunRecord) => Promise<void>
  readonly sessionValid: (run: WorkflowRunRecord) => Promise<boolean>
  readonly resume: (step: StepReference & { readonly recreateSession: boolean }) => Promise<WorkflowExecution>
}
