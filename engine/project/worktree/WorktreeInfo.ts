/** A further working tree as clients see it, and why there may be none. */
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"

/**
 * From here on `String` is the schema and hides the global of that name, so in this module it
 * can't convert values.
 */
const { String, optional } = Schema

export const Info = Schema.Struct({
  name: String,
  /** Absent when the tree is on no branch. */
  branch: optionalOmitted(String),
  directory: String,
}).annotate({ identifier: "Worktree" })
export type Info = typeof Info.Type

/**
 * Both fields may be left out, so an empty object is valid input.
 */
export const CreateInput = Schema.Struct({
  name: optional(String),
  startCommand: optional(
    String.annotate({ description: "Additional startup script to run after the project's start command" }),
  ),
}).annotate({ identifier: "WorktreeCreateInput" })
export type CreateInput = typeof CreateInput.Type

/**
 * A tree is named by its directory here, not by the `name` that creation takes.
 */
export const RemoveInput = Schema.Struct({ directory: String }).annotate({ identifier: "WorktreeRemoveInput" })
export type RemoveInput = typeof RemoveInput.Type

export const ResetInput = Schema.Struct({ directory: String }).annotate({ identifier: "WorktreeResetInput" })
export type ResetInput = typeof ResetInput.Type

/**
 * The six errors below share this one field object, so a field added here becomes part of each of
 * them.
 */
const facts = { message: String }

/**
 * The string is the error's `_tag`, which handlers match on. Renaming the class leaves them
 * working, while changing the string breaks them.
 */
export class NotGitError extends Schema.TaggedError<NotGitError>()("WorktreeNotGitError", facts) {}
export class NameGenerationFailedError extends Schema.TaggedError<NameGenerationFailedError>()(
  "WorktreeNameGenerationFailedError",
  facts,
) {}
export class CreateFailedError extends Schema.TaggedError<CreateFailedError>()("WorktreeCreateFailedError", facts) {}
export class RemoveFailedError extends Schema.TaggedError<RemoveFailedError>()("WorktreeRemoveFailedError", facts) {}
export class ResetFailedError extends Schema.TaggedError<ResetFailedError>()("WorktreeResetFailedError", facts) {}
export class ListFailedError extends Schema.TaggedError<ListFailedError>()("WorktreeListFailedError", facts) {}
