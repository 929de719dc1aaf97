export type DazUrezidAdapterErrorCode =
  | "INVALID_PROJECT_PATH"
  | "UNSUPPORTED_VERSION"
  | "RUNTIME_NOT_FOUND"
  | "RUNTIME_INSTALL_FAILED"
  | "INVALID_RUNTIME"
  | "CONFIRM_UI_HTTP_ERROR"
  | "CONFIRM_UI_INVALID_RESPONSE"
  | "CONFIRMATION_START_FAILED"
  | "CONFIRMATION_NOT_FOUND"
  | "CONFIRMATION_STOP_FAILED"
  | "TEMPLATE_HANDOFF_FAILED"
  | "ATTRIBUTION_FAILED"
  | "TEMPLATE_ANALYSIS_FAILED"
  | "TEMPLATE_CREATION_FAILED"
  | "TEMPLATE_VALIDATION_FAILED"
  | "TEMPLATE_COMPATIBILITY_FAILED"
  | "QUALITY_CHECK_FAILED"
  | "QUALITY_CHECK_INVALID_REPORT"
  | "EXPORT_VERSION_EXISTS"
  | "EXPORT_FAILED"
  | "EXPORT_INVALID_REPORT"
  | "NATIVE_FILL_ANALYSIS_FAILED"
  | "NATIVE_FILL_CHECK_FAILED"
  | "NATIVE_FILL_APPLY_FAILED"
  | "NATIVE_FILL_VALIDATION_FAILED"

export interface DazUrezidAdapterErrorOptions extends ErrorOptions {
  /** The HTTP status with which the confirmation UI answered. */
  readonly status?: number | undefined
}

/** The one error of everything that the presentation runtime does. Callers branch on its code. */
export class DazUrezidAdapterError extends Error {
  override readonly name = "DazUrezidAdapterError"
  readonly code: DazUrezidAdapterErrorCode
  readonly status: number | undefined

  constructor(
    code: DazUrezidAdapterErrorCode,
    message: string,
    { status, ...options }: DazUrezidAdapterErrorOptions = {},
  ) {
    super(message, options)
    this.code = code
    this.status = status
  }
}
