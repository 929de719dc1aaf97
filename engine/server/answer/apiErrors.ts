/** What the API refuses a request with: each error with its status, and with the fields that clients read. */
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"

const { String } = Schema

export class InvalidRequestError extends Schema.TaggedError<InvalidRequestError>()(
  "InvalidRequestError",
  { message: String, kind: optionalOmitted(String), field: optionalOmitted(String) },
  { httpApiStatus: 400 },
) {}

export class UnauthorizedError extends Schema.TaggedError<UnauthorizedError>()(
  "UnauthorizedError",
  { message: String },
  { httpApiStatus: 401 },
) {}

export class InvalidCursorError extends Schema.TaggedError<InvalidCursorError>()(
  "InvalidCursorError",
  { message: String },
  { httpApiStatus: 400 },
) {}

export class SessionNotFoundError extends Schema.TaggedError<SessionNotFoundError>()(
  "SessionNotFoundError",
  { sessionID: String, message: String },
  { httpApiStatus: 404 },
) {}

export const unknownSession = ({ sessionID }: { readonly sessionID: string }) =>
  new SessionNotFoundError({ sessionID, message: `Session not found: ${sessionID}` })

export class MessageNotFoundError extends Schema.TaggedError<MessageNotFoundError>()(
  "MessageNotFoundError",
  { sessionID: String, messageID: String, message: String },
  { httpApiStatus: 404 },
) {}

export class ProviderNotFoundError extends Schema.TaggedError<ProviderNotFoundError>()(
  "ProviderNotFoundError",
  { providerID: String, message: String },
  { httpApiStatus: 404 },
) {}

export class ConflictError extends Schema.TaggedError<ConflictError>()(
  "ConflictError",
  { message: String, resource: optionalOmitted(String) },
  { httpApiStatus: 409 },
) {}

/** The log tells under the reference what happened. */
export class UnknownError extends Schema.TaggedError<UnknownError>()(
  "UnknownError",
  { message: String, ref: optionalOmitted(String) },
  { httpApiStatus: 500 },
) {}

export class ServiceUnavailableError extends Schema.TaggedError<ServiceUnavailableError>()(
  "ServiceUnavailableError",
  { message: String, service: optionalOmitted(String) },
  { httpApiStatus: 503 },
) {}

export class SessionBusyError extends Schema.TaggedError<SessionBusyError>()(
  "SessionBusyError",
  { sessionID: String, message: String },
  { httpApiStatus: 409 },
) {}

export class QuestionNotFoundError extends Schema.TaggedError<QuestionNotFoundError>()(
  "QuestionNotFoundError",
  { requestID: String, message: String },
  { httpApiStatus: 404 },
) {}

export class PermissionNotFoundError extends Schema.TaggedError<PermissionNotFoundError>()(
  "PermissionNotFoundError",
  { requestID: String, message: String },
  { httpApiStatus: 404 },
) {}

export class McpServerNotFoundError extends Schema.TaggedError<McpServerNotFoundError>()(
  "McpServerNotFoundError",
  // @effect-diagnostics-next-line errorPayloadShadowsName:off
  { name: String, message: String },
  { httpApiStatus: 404 },
) {}

/** Carries no tag: `{error}`. */
export class UnsupportedOAuthError extends Schema.Error<UnsupportedOAuthError>("McpUnsupportedOAuthError")(
  { error: String },
  { httpApiStatus: 400 },
) {}

export class ProjectNotFoundError extends Schema.TaggedError<ProjectNotFoundError>()(
  "ProjectNotFoundError",
  { projectID: String, message: String },
  { httpApiStatus: 404 },
) {}

/** Carries no tag: `{name: "NotFoundError", data: {message}}`. */
export class ApiNotFoundError extends Schema.Error<ApiNotFoundError>("ApiNotFoundError")(
  // @effect-diagnostics-next-line errorPayloadShadowsName:off
  { name: Schema.tag("NotFoundError"), data: Schema.Struct({ message: String }) },
  { httpApiStatus: 404 },
) {}

/** A patch doesn't fit the working tree, or there is none. */
export class VcsApplyError extends Schema.Error<VcsApplyError>("VcsApplyError")(
  {
    name: Schema.tag("VcsApplyError"),
    data: Schema.Struct({ message: String, reason: Schema.Literals(["non-git", "not-clean"]) }),
  },
  { httpApiStatus: 400 },
) {}

export const ProviderAuthErrorName = Schema.Literals([
  "BadRequest",
  "ProviderAuthOauthMissing",
  "ProviderAuthOauthCodeMissing",
  "ProviderAuthOauthCallbackFailed",
  "ProviderAuthValidationFailed",
])

export class ProviderAuthApiError extends Schema.Error<ProviderAuthApiError>("ProviderAuthError")(
  {
    // @effect-diagnostics-next-line errorPayloadShadowsName:off
    name: ProviderAuthErrorName,
    data: Schema.Struct({
      providerID: optionalOmitted(String),
      field: optionalOmitted(String),
      message: optionalOmitted(String),
      kind: optionalOmitted(String),
    }),
  },
  { httpApiStatus: 400 },
) {}

export class PtyNotFoundError extends Schema.TaggedError<PtyNotFoundError>()(
  "PtyNotFoundError",
  { ptyID: String, message: String },
  { httpApiStatus: 404 },
) {}

export const unknownTerminal = ({ ptyID }: { readonly ptyID: string }) =>
  new PtyNotFoundError({ ptyID, message: `PTY session not found: ${ptyID}` })

export class ForbiddenError extends Schema.TaggedError<ForbiddenError>()(
  "ForbiddenError",
  { message: String },
  { httpApiStatus: 403 },
) {}

export class PtyForbiddenError extends Schema.TaggedError<PtyForbiddenError>()(
  "PtyForbiddenError",
  { message: String },
  { httpApiStatus: 403 },
) {}

export class WorktreeError extends Schema.Error<WorktreeError>("WorktreeError")(
  // @effect-diagnostics errorPayloadShadowsName:off
  {
    name: Schema.Literals([
      "WorktreeNotGitError",
      "WorktreeNameGenerationFailedError",
      "WorktreeCreateFailedError",
      "WorktreeStartCommandFailedError",
      "WorktreeRemoveFailedError",
      "WorktreeResetFailedError",
      "WorktreeListFailedError",
    ]),
    data: Schema.Struct({ message: String }),
  },
  { httpApiStatus: 400 },
) {}

export class ProjectCopyError extends Schema.Error<ProjectCopyError>("ProjectCopyError")(
  {
    name: Schema.tag("ProjectCopyError"),
    data: Schema.Struct({ message: String, forceRequired: optionalOmitted(Schema.Boolean) }),
  },
  { httpApiStatus: 400 },
) {}

export class WorkspaceCreateError extends Schema.Error<WorkspaceCreateError>("WorkspaceCreateError")(
  { name: Schema.tag("WorkspaceCreateError"), data: Schema.Struct({ message: String }) },
  { httpApiStatus: 400 },
) {}

export class WorkspaceWarpError extends Schema.Error<WorkspaceWarpError>("WorkspaceWarpError")(
  { name: Schema.tag("WorkspaceWarpError"), data: Schema.Struct({ message: String }) },
  { httpApiStatus: 400 },
) {}

export class ApiMoveSessionError extends Schema.Error<ApiMoveSessionError>("MoveSessionError")(
  { name: Schema.tag("MoveSessionError"), data: Schema.Struct({ message: String }) },
  { httpApiStatus: 400 },
) {}

/** For stores that know their things by an identifier, and say so when one is missing. */
export const notFound = ({ message }: { readonly message: string }) => new ApiNotFoundError({ data: { message } })
