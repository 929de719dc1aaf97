import { MessageID } from "../foundation/identifier/MessageID.ts"
import { PartID } from "../foundation/identifier/PartID.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import type { Message, WithParts } from "./record/Message.ts"
import type { Part } from "./record/Part.ts"
import type { SessionInfo } from "./record/SessionInfo.ts"

/** Only the order of the conversation tells what is older: the time in identifiers begins anew every two years. */
const before = (messages: ReadonlyArray<WithParts>, end: MessageID): ReadonlyArray<WithParts> => {
  const known = messages.findIndex(({ info }) => info.id === end)
  const index = known === -1 ? messages.findIndex(({ info }) => info.id >= end) : known
  return index === -1 ? messages : messages.slice(0, index)
}

/** What was taken back isn't part of the conversation any more, though it can still be brought forward. */
export const withoutReverted = (
  messages: ReadonlyArray<WithParts>,
  point: SessionInfo["revert"],
): ReadonlyArray<WithParts> => {
  const index = messages.findIndex(({ info }) => info.id === point?.messageID)
  const message = messages[index]
  if (!message) return messages
  const kept = message.parts.slice(
    0,
    message.parts.findIndex(({ id }) => id === point?.partID),
  )
  const isHalf = point?.partID !== undefined && kept.length > 0
  return [...messages.slice(0, index), ...(isHalf ? [{ ...message, parts: kept }] : [])]
}

/** Copies of the messages, the oldest first, for another session. `end` and what follows it stay behind. */
export const forkedMessages = (
  messages: ReadonlyArray<WithParts>,
  sessionID: SessionID,
  end?: MessageID,
): ReadonlyArray<WithParts> => {
  const copied = end === undefined ? messages : before(messages, end)
  const newIDs = new Map<MessageID, MessageID>()

  const messageFrom = (info: Message): Message => {
    const id = MessageID.ascending()
    newIDs.set(info.id, id)
    if (info.role === "user") return { ...info, id, sessionID }
    return { ...info, id, sessionID, parentID: newIDs.get(info.parentID) ?? info.parentID }
  }

  const partFrom = (part: Part, messageID: MessageID): Part => {
    const place = { id: PartID.ascending(), sessionID, messageID }
    if (part.type !== "compaction" || part.tail_start_id === undefined) return { ...part, ...place }
    return { ...part, ...place, tail_start_id: newIDs.get(part.tail_start_id) }
  }

  return copied.map(({ info, parts }) => {
    const copy = messageFrom(info)
    return { info: copy, parts: parts.map((part) => partFrom(part, copy.id)) }
  })
}
