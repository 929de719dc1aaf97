import type { SupervisorEvent } from "../shell/sidecar/createLocalSidecarSupervisor.ts"
import type { TelemetryInput } from "../shell/telemetry/createVanteloTelemetry.ts"
import { telemetry } from "./telemetry.ts"

const failed = { operation: "sidecar.recovery.failed", result: "failure", recoverable: true } as const

const records: Readonly<Record<SupervisorEvent["kind"], TelemetryInput>> = {
  exited: { ...failed, errorCode: "SIDECAR_EXITED" },
  recovered: { operation: "sidecar.recovered", result: "success", recoverable: true },
  "recovery-failed": { ...failed, errorCode: "SIDECAR_RECOVERY_FAILED" },
  "recovery-exhausted": { ...failed, errorCode: "SIDECAR_RECOVERY_EXHAUSTED", recoverable: false },
}

/** Counts how often the engine had to be started again, and whether that helped. */
export const recordEngineEvent = ({ kind }: SupervisorEvent): void => telemetry.record(records[kind])
