/** How sessions, messages and parts change. Stored events carry whole records, so their readers replace what they hold. */
import { Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { MessageID } from "../../foundation/identifier/MessageID.ts"
import { PartID } from "../../foundation/identifier/PartID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { SessionError } from "../../foundation/sessionError.ts"
import { FileDiff } from "../../git/FileDiff.ts"
import { Message } from "./Message.ts"
import { Part } from "./Part.ts"
import { SessionInfo } from "./SessionInfo.ts"

const durable = { aggregate: "sessionID", version: 1 } as const
const session = { sessionID: SessionID, info: SessionInfo }

export const Created = Event.define({ type: "session.created", durable, schema: session })

export const Updated = Event.define({ type: "session.updated", durable, schema: session })

/** Carries the session as it was. */
export const Deleted = Event.define({ type: "session.deleted", durable, schema: session })

export const MessageUpdated = Event.define({
  type: "message.updated",
  durable,
  schema: { sessionID: SessionID, info: Message },
})

export const MessageRemoved = Event.define({
  type: "message.removed",
  durable,
  schema: { sessionID: SessionID, messageID: MessageID },
})

export const PartUpdated = Event.define({
  type: "message.part.updated",
  durable,
  schema: { sessionID: SessionID, part: Part, time: Schema.Finite },
})

export const PartRemoved = Event.define({
  type: "message.part.removed",
  durable,
  schema: { sessionID: SessionID, messageID: MessageID, partID: PartID },
})

/** Text to append to a field of a part that is still growing. */
export const PartDelta = Event.define({
  type: "message.part.delta",
  schema: { sessionID: SessionID, messageID: MessageID, partID: PartID, field: Schema.String, delta: Schema.String },
})

export const Diff = Event.define({
  type: "session.diff",
  schema: { sessionID: SessionID, diff: Schema.Array(FileDiff) },
})

export { SessionError as Error }

export const Definitions = Event.inventory(
  Created,
  Updated,
  Deleted,
  MessageUpdated,
  MessageRemoved,
  PartUpdated,
  PartRemoved,
  PartDelta,
  Diff,
  SessionError,
)
