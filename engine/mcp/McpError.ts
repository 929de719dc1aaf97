import { Schema } from "effect"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import { shortReason } from "../foundation/error/shortReason.ts"

/** Some servers say with a whole page or table why they fail, and a model would have to read all of it. */
const REASON_LIMIT = 10_000

/** A server can't be reached, or refuses what it was asked. */
export class McpError extends Schema.TaggedError<McpError>()("McpError", {
  message: Schema.String,
  cause: Schema.optionalKey(Schema.Defect()),
}) {
  static readonly from = (cause: unknown): McpError =>
    cause instanceof McpError ? cause : new McpError({ message: shortReason(errorMessage(cause), REASON_LIMIT), cause })

  static readonly because = (reason: string): McpError => new McpError({ message: shortReason(reason, REASON_LIMIT) })
}
