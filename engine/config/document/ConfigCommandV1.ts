/** A prompt that the user calls by name. */
import { Schema } from "effect"
import { ModelReference, setting } from "./values.ts"

export const Info = Schema.Struct({
  template: Schema.String.annotate({ description: "Prompt, with placeholders, shell snippets and file references" }),
  description: setting(Schema.String, "What the command does"),
  agent: setting(Schema.String, "Agent that runs the command"),
  model: setting(ModelReference, "Model for the command, as provider/model"),
  variant: setting(Schema.String, "Model variant"),
  subtask: setting(Schema.Boolean, "Always or never run as a subtask; by default when the agent is a subagent"),
})
export type Info = typeof Info.Type
