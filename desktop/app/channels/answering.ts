import type { Channel, ChannelData, ChannelRequest, ChannelResponse } from "@vantelo/contracts/channel"
import { VANTELO_DESKTOP_API_VERSION } from "@vantelo/contracts/envelope"
import { deckRefusals } from "@vantelo/contracts/deckRefusals"
import { DeckNotReady } from "../../calibration/workspace/CalibrationReader.ts"
import { isDiskFull } from "../../files/isDiskFull.ts"
import type { HostWindow } from "../../host/Host.ts"
import { VanteloProjectNotFoundError } from "../../lifecycle/project/ProjectErrors.ts"
import { ProjectOperationConflictError, WorkStopped } from "../../lifecycle/workflow/ProjectWork.ts"
import { VanteloWorkflowExecutionError } from "../../lifecycle/workflow/VanteloWorkflowExecutionError.ts"
import { DazUrezidAdapterError, type DazUrezidAdapterErrorCode } from "../../runtime/DazUrezidAdapterError.ts"
import { StaleRevision } from "../../storage/StaleRevision.ts"
import { PlanBlocked } from "../../workflows/PlanBlocked.ts"
import { UnfitDeck } from "../../workflows/UnfitDeck.ts"

/** Hears of the failures whose cause a page doesn't learn. */
export type ReportFailure = (operation: string, cause: unknown) => void

/** The code of a failure that an area foresees, if it is one. */
export type FailureCode = (cause: unknown) => string | undefined

/** What a page asks for, checked, and without the version that every request carries. */
export type Asked<C extends Channel> = Omit<ChannelRequest<C>, "schemaVersion">

/** Answers one channel. It never throws: a page gets data or a code. */
export type Answer<C extends Channel = Channel> = (request: unknown, window: HostWindow) => Promise<ChannelResponse<C>>

/** An answer for each row of a table of channels. */
export type Answers<Rows extends Readonly<Record<string, Channel>>> = {
  readonly [Key in keyof Rows]: Answer<Rows[Key]>
}

/** What users cause or can mend themselves. Nobody has to read of it in a log. */
const unreported: ReadonlySet<string | undefined> = new Set([
  ...deckRefusals,
  "PROJECT_NOT_FOUND",
  "PROJECT_BUSY",
  "WORK_STOPPED",
  "CALIBRATION_NOT_READY",
  "STALE_REVISION",
  "PLAN_BLOCKED",
  "STORAGE_UNAVAILABLE",
  "EXPORT_TASK_NOT_FOUND",
  "TEMPLATE_NOT_FOUND",
  "TEMPLATE_NAME_CONFLICT",
  "TEMPLATE_TASK_ACTIVE",
  "TEMPLATE_VALIDATION_BLOCKED",
])

/** The code of a failure that users of a project cause or can mend. Each has a name; nobody reads its words. */
export const projectFailureCode: FailureCode = (cause) => {
  if (cause instanceof DazUrezidAdapterError && missingRuntime.has(cause.code)) return "RUNTIME_UNAVAILABLE"
  if (isDiskFull(cause)) return "DISK_FULL"
  if (cause instanceof VanteloWorkflowExecutionError) return cause.failureCode
  if (cause instanceof UnfitDeck) return cause.refusal
  const code = named.find(([failure]) => cause instanceof failure)?.[1]
  return code ?? (cause instanceof Error ? projectFailureCode(cause.cause) : undefined)
}

const named: readonly (readonly [failure: abstract new (...input: never[]) => Error, code: string])[] = [
  [VanteloProjectNotFoundError, "PROJECT_NOT_FOUND"],
  [ProjectOperationConflictError, "PROJECT_BUSY"],
  [WorkStopped, "WORK_STOPPED"],
  [StaleRevision, "STALE_REVISION"],
  [PlanBlocked, "PLAN_BLOCKED"],
  [DeckNotReady, "CALIBRATION_NOT_READY"],
]

const missingRuntime: ReadonlySet<DazUrezidAdapterErrorCode> = new Set([
  "RUNTIME_NOT_FOUND",
  "INVALID_RUNTIME",
  "UNSUPPORTED_VERSION",
])

const success = (data: unknown) => ({ schemaVersion: VANTELO_DESKTOP_API_VERSION, ok: true, data })
const failure = (code: string | undefined) => ({
  schemaVersion: VANTELO_DESKTOP_API_VERSION,
  ok: false,
  error: { code },
})

/**
 * Makes the answers of an area. Each checks the request, acts, and checks the answer; data that breaks the channel's
 * schema is a failure like others. What the area doesn't foresee gets the last code of the channel.
 */
export const answering =
  (report: ReportFailure, codeOf: FailureCode = projectFailureCode) =>
  <C extends Channel>(
    channel: C,
    operation: string,
    act: (asked: Asked<C>, window: HostWindow) => ChannelData<C> | Promise<ChannelData<C>>,
  ): Answer<C> =>
  async (request, window) => {
    const answer = (envelope: object) => channel.response.parse(envelope) as ChannelResponse<C>
    const checked = channel.request.safeParse(request)
    if (!checked.success) return answer(failure("INVALID_REQUEST"))
    const { schemaVersion: _version, ...asked } = checked.data as { schemaVersion: unknown }
    try {
      return answer(success(await act(asked as Asked<C>, window)))
    } catch (cause) {
      // A code that other channels of the area give may be unknown to this one.
      const foreseen = channel.response.safeParse(failure(codeOf(cause)))
      if (!foreseen.success || !unreported.has(codeOf(cause))) report(operation, cause)
      return foreseen.success ? (foreseen.data as ChannelResponse<C>) : answer(failure(channel.errors.at(-1)))
    }
  }
