import { isDiskFull } from "../../files/isDiskFull.ts"

/** Ends a native fill for a reason that runs know by its code, and its user can do something about. */
export class NativeFillFailure extends Error {
  override readonly name = "NativeFillFailure"
  readonly failureCode: string

  constructor(failureCode: string, message: string, options?: ErrorOptions) {
    super(message, options)
    this.failureCode = failureCode
  }
}

export const failureCodeOf = (failure: unknown): string => {
  if (isDiskFull(failure)) return "DISK_FULL"
  return failure instanceof NativeFillFailure ? failure.failureCode : "NATIVE_FILL_FAILED"
}
