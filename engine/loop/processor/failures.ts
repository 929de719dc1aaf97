/** Why an attempt ends that the provider itself would have gone on with. */
import { Schema } from "effect"

/** The provider reports a failure within its answer. */
export class ProviderFailure extends Schema.TaggedError<ProviderFailure>()("ProviderFailure", {
  message: Schema.String,
}) {}

/** A summary is written without tools. */
export class ToolInSummary extends Schema.TaggedError<ToolInSummary>()("ToolInSummary", { tool: Schema.String }) {
  override get message() {
    return `Tool call not allowed while generating summary: ${this.tool}`
  }
}
