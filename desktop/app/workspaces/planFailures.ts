import { DazUrezidAdapterError } from "../../runtime/DazUrezidAdapterError.ts"
import { PlanBlocked, StaleRevision } from "../../workflows/PlanFailures.ts"
import { type FailureCode, projectFailureCode } from "../channels/answering.ts"

/** The workflows with a plan tell what went wrong by names, their stores by messages. */
const failuresOf = (stale: RegExp, blocked: RegExp): FailureCode => {
  const messages: readonly (readonly [RegExp, string])[] = [
    [/Project .* was not found/s, "PROJECT_NOT_FOUND"],
    [/runtime is unavailable/, "RUNTIME_UNAVAILABLE"],
    [stale, "STALE_REVISION"],
    [blocked, "PLAN_BLOCKED"],
  ]
  return (cause) => {
    const message = cause instanceof Error ? cause.message : ""
    const told = messages.find(([form]) => form.test(message))?.[1]
    return (
      projectFailureCode(cause) ??
      namedCode(cause) ??
      told ??
      (isRuntimeMissing(cause) ? "RUNTIME_UNAVAILABLE" : undefined)
    )
  }
}

const namedCode = (cause: unknown) => {
  if (cause instanceof StaleRevision) return "STALE_REVISION"
  return cause instanceof PlanBlocked ? "PLAN_BLOCKED" : undefined
}

const missingRuntime: readonly string[] = ["RUNTIME_NOT_FOUND", "INVALID_RUNTIME", "UNSUPPORTED_VERSION"]

const isRuntimeMissing = (cause: unknown) =>
  cause instanceof DazUrezidAdapterError && missingRuntime.includes(cause.code)

export const nativeFillFailureCode = failuresOf(/stale/, /blocking errors|requires acceptance|validation is blocked/)

export const beautifyFailureCode = failuresOf(/stale|revision changed/, /warning|content lock|confirmation/i)
