import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { WorkflowRunWithSteps } from "@vantelo/contracts/workflowRun"
import type { AgentSessionPort } from "./createAgentSessionPort.ts"
import type { ProjectWork } from "../workflow/ProjectWork.ts"
import type { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"

export interface RunCanceller {
  readonly workflows: Pick<SqliteWorkflowPersistence, "requestCancel" | "completeCancellation">
  readonly sessions: Pick<AgentSessionPort, "abort">
  readonly work: Pick<ProjectWork, "stopAgent">
  readonly onError?: ((error: unknown) => void) | undefined
  readonly now?: () => string
}

/** Ends a run for good, and whatever the agent does for it. */
export const cancelRun = async (
  { workflows, sessions, work, onError, now = () => new Date().toISOString() }: RunCanceller,
  { run }: Pick<WorkflowRunWithSteps, "run">,
  { id, sessionId, projectPath }: Pick<ProjectSnapshot, "id" | "sessionId" | "projectPath">,
): Promise<void> => {
  await workflows.requestCancel(run.id, now())
  await work.stopAgent(id)
  // An engine that doesn't answer has nothing to stop.
  if (sessionId) await sessions.abort(sessionId, projectPath).catch((error: unknown) => onError?.(error))
  await workflows.completeCancellation(run.id, now())
}
