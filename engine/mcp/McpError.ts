import { Schema } from "effect"
import { errorMessage } from "../foundation/error/errorFormat.ts"

/** A server can't be reached, or refuses what it was asked. */
export class McpError extends Schema.TaggedError<McpError>()("McpError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {
  static readonly from = (cause: unknown): McpError =>
    cause instanceof McpError ? cause : new McpError({ message: errorMessage(cause), cause })
}
