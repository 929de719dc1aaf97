/** Why a tool call ends before it did anything. The model reads the message. */
import { Schema } from "effect"
import { ID } from "./PermissionRequest.ts"

const rejection = "The user rejected permission to use this specific tool call"

/** The user said no, without a word. The loop stops there. */
export class RejectedError extends Schema.TaggedError<RejectedError>()("PermissionRejectedError", {}) {
  override get message() {
    return `${rejection}.`
  }
}

/** The user said no, and what to do instead. */
export class CorrectedError extends Schema.TaggedError<CorrectedError>()("PermissionCorrectedError", {
  feedback: Schema.String,
}) {
  override get message() {
    return `${rejection} with the following feedback: ${this.feedback}`
  }
}

/** A rule forbids it. */
export class DeniedError extends Schema.TaggedError<DeniedError>()("PermissionDeniedError", {
  ruleset: Schema.Unknown,
}) {
  override get message() {
    const rules = JSON.stringify(this.ruleset)
    return `The user has specified a rule which prevents you from using this specific tool call. Here are some of the relevant rules ${rules}`
  }
}

/** Nobody waits for an answer to this request. */
export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Permission.NotFoundError", { requestID: ID }) {}
