/**
 * What a conversation of the newer generation is made of. Nobody writes messages: they follow from a session's events (see
 * `MessageUpdater`).
 */
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import * as Identifier from "../../foundation/identifier/Identifier.ts"
import { identifierSchema } from "../../foundation/identifier/identifierSchema.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { ProviderMetadata } from "../../llm/Content.ts"
import { ToolContent } from "../../llm/ToolOutput.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import { TokenTotals } from "../record/Tokens.ts"
import { FileAttachment, Prompt } from "./Prompt.ts"

const { Boolean, Finite, String, Struct, Unknown } = Schema

const messageID = identifierSchema("msg_", "Session.Message.ID")

export const ID = Object.assign(messageID, { create: () => messageID.make(Identifier.ascending("message")) })
export type ID = typeof messageID.Type

export const UnknownError = Struct({ type: Schema.tag("unknown"), message: String }).annotate({
  identifier: "Session.Error.Unknown",
})
export type UnknownError = typeof UnknownError.Type

const AnyRecord = Schema.Record(String, Unknown)

/** All times are milliseconds since 1970. */
const created = { created: Finite }
const completed = { completed: optionalOmitted(Finite) }

const common = { id: ID, metadata: optionalOmitted(AnyRecord), time: Struct(created) }

/** From here on the session uses another agent. */
export const AgentSwitched = Struct({ ...common, type: Schema.tag("agent-switched"), agent: String }).annotate({
  identifier: "Session.Message.AgentSwitched",
})

export const ModelSwitched = Struct({ ...common, type: Schema.tag("model-switched"), model: ModelV2.Ref }).annotate({
  identifier: "Session.Message.ModelSwitched",
})

export const User = Struct({ ...common, ...Prompt.fields, type: Schema.tag("user") }).annotate({
  identifier: "Session.Message.User",
})
export type User = typeof User.Type

/** Written by the engine in the user's place. */
export const Synthetic = Struct({
  ...common,
  sessionID: SessionID,
  text: String,
  type: Schema.tag("synthetic"),
}).annotate({ identifier: "Session.Message.Synthetic" })

/** Tells the model what has changed around it. */
export const System = Struct({ ...common, type: Schema.tag("system"), text: String }).annotate({
  identifier: "Session.Message.System",
})

export const Shell = Struct({
  ...common,
  time: Struct({ ...created, ...completed }),
  type: Schema.tag("shell"),
  callID: String,
  command: String,
  output: String,
}).annotate({ identifier: "Session.Message.Shell" })
export type Shell = typeof Shell.Type

export const AssistantText = Struct({ type: Schema.tag("text"), id: String, text: String }).annotate({
  identifier: "Session.Message.Assistant.Text",
})

export const AssistantReasoning = Struct({
  type: Schema.tag("reasoning"),
  id: String,
  text: String,
  providerMetadata: optionalOmitted(ProviderMetadata),
  time: optionalOmitted(Struct({ ...created, ...completed })),
}).annotate({ identifier: "Session.Message.Assistant.Reasoning" })

export const ToolStatePending = Struct({
  status: Schema.tag("pending"),
  /** The raw text, as the model has streamed it so far. */
  input: String,
}).annotate({ identifier: "Session.Message.ToolState.Pending" })

const content = Schema.Array(ToolContent)

export const ToolStateRunning = Struct({
  status: Schema.tag("running"),
  input: AnyRecord,
  structured: AnyRecord,
  content,
}).annotate({ identifier: "Session.Message.ToolState.Running" })

export const ToolStateCompleted = Struct({
  status: Schema.tag("completed"),
  input: AnyRecord,
  attachments: optionalOmitted(Schema.Array(FileAttachment)),
  content,
  /** Files with what was too long for the model. */
  outputPaths: optionalOmitted(Schema.Array(String)),
  structured: AnyRecord,
  /** As the provider gave it that ran the tool. */
  result: optionalOmitted(Unknown),
}).annotate({ identifier: "Session.Message.ToolState.Completed" })

export const ToolStateError = Struct({
  status: Schema.tag("error"),
  input: AnyRecord,
  content,
  structured: AnyRecord,
  error: UnknownError,
  result: optionalOmitted(Unknown),
}).annotate({ identifier: "Session.Message.ToolState.Error" })

export const ToolState = Schema.Union([ToolStatePending, ToolStateRunning, ToolStateCompleted, ToolStateError]).pipe(
  Schema.toTaggedUnion("status"),
)
export type ToolState = typeof ToolState.Type

export const AssistantTool = Struct({
  type: Schema.tag("tool"),
  /** That of the call. */
  id: String,
  name: String,
  provider: optionalOmitted(
    Struct({
      /** The provider ran the tool itself. */
      executed: Boolean,
      metadata: optionalOmitted(ProviderMetadata),
      resultMetadata: optionalOmitted(ProviderMetadata),
    }),
  ),
  state: ToolState,
  time: Struct({ ...created, ran: optionalOmitted(Finite), ...completed, pruned: optionalOmitted(Finite) }),
}).annotate({ identifier: "Session.Message.Assistant.Tool" })
export type AssistantTool = typeof AssistantTool.Type

export const AssistantContent = Schema.Union([AssistantText, AssistantReasoning, AssistantTool]).pipe(
  Schema.toTaggedUnion("type"),
)
export type AssistantContent = typeof AssistantContent.Type

/** One step of the model. It is open as long as it isn't completed. */
export const Assistant = Struct({
  ...common,
  time: Struct({ ...created, ...completed }),
  type: Schema.tag("assistant"),
  agent: String,
  model: ModelV2.Ref,
  content: Schema.Array(AssistantContent),
  snapshot: optionalOmitted(
    Struct({
      start: optionalOmitted(String),
      end: optionalOmitted(String),
      /** What changed between the two. */
      files: optionalOmitted(Schema.Array(String)),
    }),
  ),
  finish: optionalOmitted(String),
  cost: optionalOmitted(Finite),
  tokens: optionalOmitted(TokenTotals),
  error: optionalOmitted(UnknownError),
}).annotate({ identifier: "Session.Message.Assistant" })
export type Assistant = typeof Assistant.Type

export const CompactionReason = Schema.Literals(["auto", "manual"])

/** Takes the place of the conversation before it. */
export const Compaction = Struct({
  type: Schema.tag("compaction"),
  reason: CompactionReason,
  summary: String,
  /** The latest part of that conversation, word for word. */
  recent: String,
  ...common,
}).annotate({ identifier: "Session.Message.Compaction" })
export type Compaction = typeof Compaction.Type

export const Message = Schema.Union([
  AgentSwitched,
  ModelSwitched,
  User,
  Synthetic,
  System,
  Shell,
  Assistant,
  Compaction,
])
  .annotate({ identifier: "Session.Message" })
  .pipe(Schema.toTaggedUnion("type"))
export type Message = typeof Message.Type
