import type { WorkflowRunRecord, WorkflowStepRecord } from "@vantelo/contracts/workflowRun"

/** What the telemetry hears of a run. */
export interface WorkflowLifecycleEvent {
  readonly kind: "run-started" | "step-started" | "step-completed" | "run-completed" | "run-failed" | "run-cancelled"
  readonly runId: string
  readonly projectId: string
  readonly routeId: string
  readonly stepKey: string
  readonly attempt?: number
  readonly durationMs?: number
  readonly failureCode?: string
}

export const lifecycleOf = (
  kind: WorkflowLifecycleEvent["kind"],
  { id, projectId, routeId }: WorkflowRunRecord,
  step: WorkflowStepRecord | undefined,
  { endedAt, failureCode }: { readonly endedAt?: string; readonly failureCode?: string } = {},
): WorkflowLifecycleEvent => {
  const durationMs = endedAt === undefined ? undefined : durationSince(step?.startedAt, endedAt)
  return {
    kind,
    runId: id,
    projectId,
    routeId,
    stepKey: step?.stepKey ?? "",
    attempt: step?.attempt ?? 0,
    ...(durationMs !== undefined && { durationMs }),
    ...(failureCode !== undefined && { failureCode }),
  }
}

const durationSince = (start: string | undefined, end: string): number | undefined => {
  const duration = Date.parse(end) - Date.parse(start ?? "")
  return duration >= 0 ? duration : undefined
}
