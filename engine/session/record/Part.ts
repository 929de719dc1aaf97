/** What messages are made of. */
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import * as MessageError from "../../foundation/MessageError.ts"
import { NonNegativeInt } from "../../foundation/wholeNumbers.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import { FilePart } from "./FilePart.ts"
import { inMessage, whenSubmitted } from "./inMessage.ts"
import { Tokens } from "./Tokens.ts"
import { ToolState } from "./ToolState.ts"

const { Boolean, String } = Schema

const metadata = optionalOmitted(Schema.Record(String, Schema.Unknown))
const Duration = Schema.Struct({ start: NonNegativeInt, end: optionalOmitted(NonNegativeInt) })

const text = {
  type: Schema.Literal("text"),
  text: String,
  /** Written by the engine in the name of the user or the model. */
  synthetic: optionalOmitted(Boolean),
  /** Shown, but never sent to a model. */
  ignored: optionalOmitted(Boolean),
  time: optionalOmitted(Duration),
  metadata,
}

export const TextPart = Schema.Struct({ ...inMessage, ...text }).annotate({ identifier: "TextPart" })
export type TextPart = typeof TextPart.Type

export const TextPartInput = Schema.Struct({ ...whenSubmitted, ...text }).annotate({ identifier: "TextPartInput" })
export type TextPartInput = typeof TextPartInput.Type

const subtask = {
  type: Schema.Literal("subtask"),
  prompt: String,
  description: String,
  agent: String,
  model: optionalOmitted(Schema.Struct({ providerID: ProviderV2.ID, modelID: ModelV2.ID })),
  command: optionalOmitted(String),
}

/** Work for another agent, in a session of its own. */
export const SubtaskPart = Schema.Struct({ ...inMessage, ...subtask }).annotate({ identifier: "SubtaskPart" })
export type SubtaskPart = typeof SubtaskPart.Type

export const SubtaskPartInput = Schema.Struct({ ...whenSubmitted, ...subtask }).annotate({
  identifier: "SubtaskPartInput",
})
export type SubtaskPartInput = typeof SubtaskPartInput.Type

export const ReasoningPart = Schema.Struct({
  ...inMessage,
  type: Schema.Literal("reasoning"),
  text: String,
  metadata,
  time: Duration,
}).annotate({ identifier: "ReasoningPart" })
export type ReasoningPart = typeof ReasoningPart.Type

export const ToolPart = Schema.Struct({
  ...inMessage,
  type: Schema.Literal("tool"),
  callID: String,
  tool: String,
  state: ToolState,
  metadata,
}).annotate({ identifier: "ToolPart" })
export type ToolPart = typeof ToolPart.Type

export const StepStartPart = Schema.Struct({
  ...inMessage,
  type: Schema.Literal("step-start"),
  snapshot: optionalOmitted(String),
}).annotate({ identifier: "StepStartPart" })
export type StepStartPart = typeof StepStartPart.Type

export const StepFinishPart = Schema.Struct({
  ...inMessage,
  type: Schema.Literal("step-finish"),
  reason: String,
  snapshot: optionalOmitted(String),
  cost: Schema.Finite,
  tokens: Tokens,
}).annotate({ identifier: "StepFinishPart" })
export type StepFinishPart = typeof StepFinishPart.Type

export const SnapshotPart = Schema.Struct({
  ...inMessage,
  type: Schema.Literal("snapshot"),
  snapshot: String,
}).annotate({ identifier: "SnapshotPart" })
export type SnapshotPart = typeof SnapshotPart.Type

/** The files that differ from a snapshot. */
export const PatchPart = Schema.Struct({
  ...inMessage,
  type: Schema.Literal("patch"),
  hash: String,
  files: Schema.Array(String),
}).annotate({ identifier: "PatchPart" })
export type PatchPart = typeof PatchPart.Type

const agent = {
  type: Schema.Literal("agent"),
  name: String,
  /** Where the prompt names the agent. */
  source: optionalOmitted(Schema.Struct({ value: String, start: NonNegativeInt, end: NonNegativeInt })),
}

export const AgentPart = Schema.Struct({ ...inMessage, ...agent }).annotate({ identifier: "AgentPart" })
export type AgentPart = typeof AgentPart.Type

export const AgentPartInput = Schema.Struct({ ...whenSubmitted, ...agent }).annotate({ identifier: "AgentPartInput" })
export type AgentPartInput = typeof AgentPartInput.Type

export const RetryPart = Schema.Struct({
  ...inMessage,
  type: Schema.Literal("retry"),
  attempt: NonNegativeInt,
  error: MessageError.APIError.Schema,
  time: Schema.Struct({ created: NonNegativeInt }),
}).annotate({ identifier: "RetryPart" })
export type RetryPart = typeof RetryPart.Type

/** Here the conversation so far gives way to its summary. */
export const CompactionPart = Schema.Struct({
  ...inMessage,
  type: Schema.Literal("compaction"),
  auto: Boolean,
  /** The context had become too long for the model. */
  overflow: optionalOmitted(Boolean),
  /** The first of the messages that stay beside the summary. */
  tail_start_id: optionalOmitted(MessageID),
}).annotate({ identifier: "CompactionPart" })
export type CompactionPart = typeof CompactionPart.Type

export const Part = Schema.Union([
  TextPart,
  SubtaskPart,
  ReasoningPart,
  FilePart,
  ToolPart,
  StepStartPart,
  StepFinishPart,
  SnapshotPart,
  PatchPart,
  AgentPart,
  RetryPart,
  CompactionPart,
]).annotate({ identifier: "Part" })
export type Part = typeof Part.Type
