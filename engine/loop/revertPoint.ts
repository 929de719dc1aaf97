/** Where a conversation is taken back to, and what lies behind that point. */
import type { MessageID } from "../foundation/identifier/MessageID.ts"
import type { PartID } from "../foundation/identifier/PartID.ts"
import type { Patch } from "../project/snapshot/Snapshot.ts"
import type { WithParts } from "../session/record/Message.ts"
import type { Part } from "../session/record/Part.ts"
import { changedFiles } from "../tool/changedFiles.ts"

export interface RevertPoint {
  /** The first message that is taken back. */
  readonly messageID: MessageID
  /** Its parts before this one stay. */
  readonly partID?: PartID | undefined
}

type Messages = ReadonlyArray<WithParts>

const isWork = ({ type }: Part) => type === "text" || type === "tool"

/**
 * Half an answer can stay if there is something in it. Otherwise the whole turn goes, with the question: nobody answers it
 * again.
 */
export const findPoint = (messages: Messages, { messageID, partID }: RevertPoint): RevertPoint | undefined => {
  const placeIn = (parts: ReadonlyArray<Part>) =>
    partID === undefined ? 0 : parts.findIndex(({ id }) => id === partID)
  const index = messages.findIndex(({ info, parts }) =>
    partID === undefined ? info.id === messageID && parts.length > 0 : placeIn(parts) >= 0,
  )
  const found = messages[index]
  if (!found) return undefined
  if (found.parts.slice(0, placeIn(found.parts)).some(isWork)) return { messageID: found.info.id, partID }
  const question = messages.slice(0, index + 1).findLast(({ info }) => info.role === "user")
  return { messageID: (question ?? found).info.id }
}

/** By their order, not by their identifiers: those begin anew every two years. */
export const messagesFrom = (messages: Messages, { messageID }: RevertPoint): Messages => {
  const index = messages.findIndex(({ info }) => info.id === messageID)
  return index < 0 ? [] : messages.slice(index)
}

/** The same, without the parts that stay. */
export const partsFrom = (messages: Messages, point: RevertPoint): Messages =>
  messagesFrom(messages, point).map((message) => {
    if (message.info.id !== point.messageID || point.partID === undefined) return message
    const index = message.parts.findIndex(({ id }) => id === point.partID)
    return { ...message, parts: index < 0 ? [] : message.parts.slice(index) }
  })

/** What others did to other files while the agent worked isn't the agent's, as far as its tools tell what they changed. */
const ownPatches = (parts: ReadonlyArray<Part>): ReadonlyArray<Patch> =>
  parts.flatMap((part, index) => {
    if (part.type !== "patch") return []
    const step = parts.slice(
      parts.findLastIndex(({ type }, place) => place < index && type === "step-start") + 1,
      index,
    )
    const own = changedFiles(step.filter((each) => each.type === "tool"))
    const isWhole = own?.every((file) => part.files.includes(file)) === true
    const files = isWhole ? part.files.filter((file) => own!.includes(file)) : part.files
    return [{ hash: part.hash, files, after: step.find((each) => each.type === "step-finish")?.snapshot }]
  })

export const patchesFrom = (messages: Messages, point: RevertPoint): ReadonlyArray<Patch> =>
  partsFrom(messages, point).flatMap(({ parts }) => ownPatches(parts))
