import { hasNoRoom } from "../../files/hasNoRoom.ts"
import { isDiskFull } from "../../files/isDiskFull.ts"
import { WorkStopped } from "./ProjectWork.ts"

/** Something could not be done, for a reason that has a code, and with it a way forward. */
export class VanteloWorkflowExecutionError extends Error {
  override readonly name: string = "VanteloWorkflowExecutionError"
  readonly failureCode: string

  constructor(failureCode: string, message = "Workflow step execution failed", options?: ErrorOptions) {
    super(message, options)
    this.failureCode = failureCode
  }
}

/**
 * What a run tells of a failure in the folder of its project: every workflow asks here. On a full disk all kinds of things go
 * wrong, and few of them say why.
 */
export const knownFailure = async (
  failure: unknown,
  folder: string,
  otherwise = "INTERNAL_ERROR",
): Promise<VanteloWorkflowExecutionError> => {
  const message = (failure instanceof Error && failure.message.trim()) || undefined
  const named = (code: string) => new VanteloWorkflowExecutionError(code, message, { cause: failure })
  if (isDiskFull(failure) || (await hasNoRoom(folder))) return named("DISK_FULL")
  return failure instanceof VanteloWorkflowExecutionError ? failure : named(otherwise)
}

/** Gives whatever goes wrong with some work its code. What its user has stopped has not failed. */
export const withKnownFailures = <Result>(
  folder: string,
  otherwise: string | undefined,
  work: Promise<Result>,
): Promise<Result> =>
  work.catch(async (failure: unknown) => {
    throw failure instanceof WorkStopped ? failure : await knownFailure(failure, folder, otherwise)
  })
