import { Schema } from "effect"

/** A tool can't do what a script asked of it. The script can catch this. */
export class ToolError extends Schema.TaggedError<ToolError>()("ToolError", { message: Schema.String }) {}
