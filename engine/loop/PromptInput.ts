/** What the loop is asked for, as records that the API can decode. */
import { Schema } from "effect"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { MessageID } from "../foundation/identifier/MessageID.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import * as ModelV2 from "../provider/ModelV2.ts"
import * as ProviderV2 from "../provider/ProviderV2.ts"
import { FilePartInput } from "../session/record/FilePart.ts"
import { Format } from "../session/record/OutputFormat.ts"
import { AgentPartInput, SubtaskPartInput, TextPartInput } from "../session/record/Part.ts"

const { Boolean, String } = Schema

export const ModelRef = Schema.Struct({ providerID: ProviderV2.ID, modelID: ModelV2.ID })
export type ModelRef = typeof ModelRef.Type

/** Has the model call a tool before it says anything. */
const toolChoice = optionalOmitted(Schema.Literal("required"))

export const PartInput = Schema.Union([TextPartInput, FilePartInput, AgentPartInput, SubtaskPartInput])
export type PartInput = typeof PartInput.Type

export const PromptInput = Schema.Struct({
  sessionID: SessionID,
  messageID: optionalOmitted(MessageID),
  model: optionalOmitted(ModelRef),
  agent: optionalOmitted(String),
  /** Stores the message, and that's all. */
  noReply: optionalOmitted(Boolean),
  toolChoice,
  tools: optionalOmitted(Schema.Record(String, Boolean)).annotate({
    description:
      "@deprecated tools and permissions have been merged, you can set permissions on the session itself now",
  }),
  format: optionalOmitted(Format),
  system: optionalOmitted(String),
  variant: optionalOmitted(String),
  parts: Schema.Array(PartInput),
})
export type PromptInput = typeof PromptInput.Type

export class LoopInput extends Schema.Class<LoopInput>("SessionPrompt.LoopInput")({
  sessionID: SessionID,
  toolChoice,
}) {}

export const ShellInput = Schema.Struct({
  sessionID: SessionID,
  messageID: optionalOmitted(MessageID),
  agent: String,
  model: optionalOmitted(ModelRef),
  command: String,
})
export type ShellInput = typeof ShellInput.Type

export const CommandInput = Schema.Struct({
  messageID: optionalOmitted(MessageID),
  sessionID: SessionID,
  agent: optionalOmitted(String),
  /** "provider/model" */
  model: optionalOmitted(String),
  arguments: String,
  command: String,
  variant: optionalOmitted(String),
  parts: optionalOmitted(Schema.Array(Schema.Union([FilePartInput]))),
})
export type CommandInput = typeof CommandInput.Type
