import { Schema } from "effect"
import { CacheHint } from "./CachePolicy.ts"
import { JsonObject } from "./Options.ts"

export const JsonSchema = JsonObject
export type JsonSchema = JsonObject

export class ToolDefinition extends Schema.Class<ToolDefinition>("LLM.ToolDefinition")({
  name: Schema.String,
  description: Schema.String,
  inputSchema: JsonSchema,
  outputSchema: Schema.optional(JsonSchema),
  cache: Schema.optional(CacheHint),
  metadata: Schema.optional(JsonObject),
  native: Schema.optional(JsonObject),
}) {}

const modes = ["auto", "none", "required"] as const

const isMode = (text: string): text is (typeof modes)[number] => (modes as ReadonlyArray<string>).includes(text)

const choiceFields = { type: Schema.Literals([...modes, "tool"]), name: Schema.optional(Schema.String) }

export class ToolChoice extends Schema.Class<ToolChoice>("LLM.ToolChoice")(choiceFields) {
  static named(name: string): ToolChoice {
    return new ToolChoice({ type: "tool", name })
  }

  /** A text is a mode or else the name of a tool. A tool named like a mode needs `named`. */
  static override make(
    input: string | ToolDefinition | { readonly type: ToolChoice["type"]; readonly name?: string | undefined },
  ): ToolChoice {
    if (input instanceof ToolChoice) return input
    if (input instanceof ToolDefinition) return ToolChoice.named(input.name)
    if (typeof input !== "string") return new ToolChoice(input)
    return isMode(input) ? new ToolChoice({ type: input }) : ToolChoice.named(input)
  }
}
