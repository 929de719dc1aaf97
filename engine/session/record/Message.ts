/** What the user asks and what the model answers. The texts themselves are parts. */
import { Schema } from "effect"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as MessageError from "../../foundation/MessageError.ts"
import { NonNegativeInt } from "../../foundation/wholeNumbers.ts"
import { FileDiff } from "../../git/FileDiff.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import { Format } from "./OutputFormat.ts"
import { Part } from "./Part.ts"
import { Tokens } from "./Tokens.ts"

const { Boolean, String } = Schema

/** Milliseconds since the Unix epoch. */
const Timestamp = Schema.Finite.check(Schema.isGreaterThanOrEqualTo(0))

const inSession = { id: MessageID, sessionID: SessionID }

export const User = Schema.Struct({
  ...inSession,
  role: Schema.Literal("user"),
  time: Schema.Struct({ created: Timestamp }),
  format: optionalOmitted(Format),
  /** Of the turn that the message opened. */
  summary: optionalOmitted(
    Schema.Struct({
      title: optionalOmitted(String),
      body: optionalOmitted(String),
      diffs: Schema.Array(FileDiff),
    }),
  ),
  agent: String,
  model: Schema.Struct({ providerID: ProviderV2.ID, modelID: ModelV2.ID, variant: optionalOmitted(String) }),
  /** Added to the system prompt. */
  system: optionalOmitted(String),
  /** Turns single tools on or off. */
  tools: optionalOmitted(Schema.Record(String, Boolean)),
}).annotate({ identifier: "UserMessage" })
export type User = typeof User.Type

export const Assistant = Schema.Struct({
  ...inSession,
  role: Schema.Literal("assistant"),
  time: Schema.Struct({ created: NonNegativeInt, completed: optionalOmitted(NonNegativeInt) }),
  error: optionalOmitted(MessageError.Info),
  /** The user message that it answers. */
  parentID: MessageID,
  modelID: ModelV2.ID,
  providerID: ProviderV2.ID,
  mode: String,
  agent: String,
  path: Schema.Struct({ cwd: String, root: String }),
  /** Set on the summary that takes the place of earlier messages. */
  summary: optionalOmitted(Boolean),
  cost: Schema.Finite,
  tokens: Tokens,
  /** The answer to a message that asked for a format of its own. */
  structured: optionalOmitted(Schema.Unknown),
  variant: optionalOmitted(String),
  /** Why the model stopped. */
  finish: optionalOmitted(String),
}).annotate({ identifier: "AssistantMessage" })
export type Assistant = typeof Assistant.Type

export const Message = Schema.Union([User, Assistant]).annotate({ identifier: "Message" })
export type Message = typeof Message.Type

export const WithParts = Schema.Struct({ info: Message, parts: Schema.Array(Part) })
export type WithParts = typeof WithParts.Type
