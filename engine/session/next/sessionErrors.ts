import { Schema } from "effect"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as SessionMessage from "./SessionMessage.ts"

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Session.NotFoundError", {
  sessionID: SessionID,
}) {
  override get message() {
    return `Session not found: ${this.sessionID}`
  }
}

/** This generation lacks the operation. */
export class OperationUnavailableError extends Schema.TaggedError<OperationUnavailableError>()(
  "Session.OperationUnavailableError",
  { operation: Schema.Literals(["move", "shell", "skill", "switchAgent", "compact", "wait"]) },
) {}

/** The identifier of the prompt belongs to another one. */
export class PromptConflictError extends Schema.TaggedError<PromptConflictError>()("Session.PromptConflictError", {
  sessionID: SessionID,
  messageID: SessionMessage.ID,
}) {}

/** The first prompt came through the older generation, and its conversation goes on there. */
export class OtherGenerationError extends Schema.TaggedError<OtherGenerationError>()("Session.OtherGenerationError", {
  sessionID: SessionID,
}) {}

/** Its agent is at work, and would lose the ground under its feet. */
export class BusyError extends Schema.TaggedError<BusyError>()("Session.BusyError", { sessionID: SessionID }) {}
