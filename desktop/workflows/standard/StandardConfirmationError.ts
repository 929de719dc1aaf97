/**
 * Gives the confirmation workflow one error type whose code lets a caller tell failures apart
 * without reading the message, plus a shorthand for INVALID_STATE that keeps the original cause
 * when there is one.
 */
export type StandardConfirmationErrorCode =
  | "INVALID_STATE"
  | "PROJECT_NOT_FOUND"
  | "STAGE_MISMATCH"
  | "STALE_REVISION"
  | "INVALID_CHALLENGE"
  | "INVALID_OUTLINE"
  | "OUTLINE_GENERATION_FAILED"

/** Why a question could not be asked or answered. */
export class StandardConfirmationError extends Error {
  override readonly name = "StandardConfirmationError"
  readonly code: StandardConfirmationErrorCode

  constructor(code: StandardConfirmationErrorCode, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

export const invalid = (message: string, cause?: unknown): StandardConfirmationError =>
  new StandardConfirmationError("INVALID_STATE", message, { cause })
