import type { VanteloRuntimeFailureCode, VanteloRuntimeStatus } from "@vantelo/contracts/runtimeStatus"
import { isVanteloRuntimeSupportedPlatform, type PresentationRuntime } from "../installation/PresentationRuntime.ts"
import { type RuntimeComponent, VanteloRuntimeBootstrapError } from "../installation/VanteloRuntimeBootstrapError.ts"

/** What users are told about the runtime, worked out from what the bootstrap and the probes brought. */

/** The status without the time, which its keeper adds. */
export type RuntimeState = Omit<VanteloRuntimeStatus, "checkedAt">
type ComponentStatus = RuntimeState["components"][number]

const components = ["python", "daz-urezid"] as const satisfies readonly RuntimeComponent[]

export const readyStatus = (runtime: PresentationRuntime, restartRequired: boolean): RuntimeState => ({
  state: "ready",
  components: [
    { component: "python", state: "ready", version: runtime.pythonVersion },
    { component: "daz-urezid", state: "ready", version: runtime.dazUrezidVersion },
  ],
  canRetry: false,
  restartRequired,
})

export interface PlatformOptions {
  readonly packaged: boolean
  readonly platform?: string | undefined
  readonly arch?: string | undefined
}

/** Before the first bootstrap, and after one that found nothing to start. */
export const unsupportedOrUnavailable = (options: PlatformOptions): RuntimeState => {
  const { packaged, platform = process.platform, arch = process.arch } = options
  return packaged && !isVanteloRuntimeSupportedPlatform(platform, arch)
    ? withoutRuntime("unsupported", () => "UNSUPPORTED_PLATFORM")
    : withoutRuntime("unavailable", () => "UNKNOWN")
}

export const failedStatus = (error: unknown): RuntimeState => {
  const code = mapFailure(error)
  const culprit = error instanceof VanteloRuntimeBootstrapError ? error.component : undefined
  const codeOf = (component: RuntimeComponent) => (culprit === undefined || culprit === component ? code : "UNKNOWN")
  return withoutRuntime("unavailable", codeOf)
}

/** A runtime that is installed, but of which one component doesn't work. */
export const componentProbeFailed = (
  runtime: PresentationRuntime,
  component: RuntimeComponent,
  failureCode: VanteloRuntimeFailureCode,
  restartRequired: boolean,
): RuntimeState => {
  const ready = readyStatus(runtime, restartRequired)
  const mark = (status: ComponentStatus): ComponentStatus =>
    status.component === component ? { ...status, state: "unavailable", failureCode } : status
  return { ...ready, state: "unavailable", components: ready.components.map(mark), canRetry: true }
}

const withoutRuntime = (
  state: "unsupported" | "unavailable",
  codeOf: (component: RuntimeComponent) => VanteloRuntimeFailureCode,
): RuntimeState => ({
  state,
  components: components.map((component) => ({ component, state, failureCode: codeOf(component) })),
  canRetry: state === "unavailable",
  restartRequired: false,
})

/** The first match counts: what the operating system refused says more than the step that it stopped. */
export const mapFailure = (error: unknown): VanteloRuntimeFailureCode => {
  if (hasNodeCode(error, "ENOSPC")) return "INSUFFICIENT_DISK_SPACE"
  if (["EACCES", "EPERM", "EBUSY"].some((code) => hasNodeCode(error, code))) return "INSTALL_LOCATION_UNAVAILABLE"
  if (!(error instanceof VanteloRuntimeBootstrapError)) return "UNKNOWN"
  if (error.code === "CORRUPT_INSTALLED_RUNTIME") return "CORRUPT_RUNTIME"
  if (error.code !== "INVALID_BUNDLED_RUNTIME") return "UNKNOWN"
  return error.message.includes("manifest") ? "UNSUPPORTED_VERSION" : "INVALID_BUNDLED_RUNTIME"
}

/** Whether the error or one that led to it carries this code of the operating system. */
export const hasNodeCode = (error: unknown, code: string): boolean =>
  error instanceof Error && ((error as NodeJS.ErrnoException).code === code || hasNodeCode(error.cause, code))
