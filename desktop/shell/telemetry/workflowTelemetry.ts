import { telemetryToken } from "@vantelo/contracts/telemetry"
import { normalizeErrorCode, type TelemetryInput, type VanteloTelemetry } from "./createVanteloTelemetry.ts"

export type WorkflowLifecycleKind = keyof typeof lifecycle

/** What a durable workflow run goes through. */
export interface WorkflowLifecycleEvent {
  readonly kind: WorkflowLifecycleKind
  readonly routeId: string
  readonly stepKey: string
  readonly projectId: string
  readonly durationMs?: number | undefined
  readonly failureCode?: string | undefined
}

const lifecycle = {
  "step-started": { operation: "workflow.step.started", result: "success" },
  "step-completed": { operation: "workflow.step.completed", result: "success" },
  "run-started": { operation: "workflow.run.started", result: "success" },
  "run-completed": { operation: "workflow.run.completed", result: "success" },
  "run-failed": { operation: "workflow.run.failed", result: "failure" },
  "run-cancelled": { operation: "workflow.run.cancelled", result: "cancelled" },
} as const satisfies Record<string, Pick<TelemetryInput, "operation" | "result">>

/** A listener for the lives of workflow runs that records them. */
export const workflowTelemetryRecorder =
  (telemetry: Pick<VanteloTelemetry, "record">) =>
  ({ kind, routeId, stepKey, projectId, durationMs, failureCode }: WorkflowLifecycleEvent): void =>
    telemetry.record({
      ...lifecycle[kind],
      workflow: routeId,
      // A run may end while none of its steps is at work.
      stage: stepKey || undefined,
      projectId,
      durationMs,
      errorCode: failureCode === undefined ? undefined : normalizeErrorCode(failureCode),
    })

/** The record of a workflow's warning, if it is of a kind that is counted. */
export const workflowWarningEvent = (warning: unknown): TelemetryInput | undefined => {
  if (typeof warning !== "object" || warning === null) return undefined
  const { event, failureCode } = warning as { readonly event?: unknown; readonly failureCode?: unknown }
  if (typeof event !== "string" || !telemetryToken.test(event)) return undefined
  return {
    operation: event,
    result: "failure",
    errorCode: typeof failureCode === "string" ? normalizeErrorCode(failureCode) : undefined,
  }
}
