import { Schema } from "effect"

/** The model reads the message as the call's result, and can try again. */
export class InvalidArgumentsError extends Schema.TaggedError<InvalidArgumentsError>()("ToolInvalidArgumentsError", {
  tool: Schema.String,
  detail: Schema.String,
}) {
  override get message() {
    return [
      `The ${this.tool} tool was called with invalid arguments: ${this.detail}.`,
      "Please rewrite the input so it satisfies the expected schema.",
    ].join("\n")
  }
}
