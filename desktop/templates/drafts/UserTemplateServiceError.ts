/**
 * Gives template failures a typed code beside the message, so that callers can branch on the code
 * and not on the wording. The three helpers only build an error: whoever calls one has to throw
 * the result.
 */
export type UserTemplateErrorCode =
  | "TEMPLATE_NOT_FOUND"
  | "TEMPLATE_INVALID_STATE"
  | "TEMPLATE_TASK_ACTIVE"
  | "TEMPLATE_NAME_CONFLICT"
  | "TEMPLATE_WARNINGS_REQUIRE_CONFIRMATION"

/** What users of templates can do something about. */
export class UserTemplateServiceError extends Error {
  override readonly name = "UserTemplateServiceError"
  readonly code: UserTemplateErrorCode

  constructor(code: UserTemplateErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

export const notFound = (message: string) => new UserTemplateServiceError("TEMPLATE_NOT_FOUND", message)
export const wrongState = (message: string) => new UserTemplateServiceError("TEMPLATE_INVALID_STATE", message)
export const taskActive = (message: string) => new UserTemplateServiceError("TEMPLATE_TASK_ACTIVE", message)
