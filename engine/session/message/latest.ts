import type { Assistant, Message, User, WithParts } from "../record/Message.ts"
import type { CompactionPart, SubtaskPart } from "../record/Part.ts"

/** Identifiers alone don't tell: their time begins anew every two years. */
export const isChronologicallyAfter = (one: Message, other: Message): boolean =>
  one.time.created === other.time.created ? one.id > other.id : one.time.created > other.time.created

export interface Latest {
  readonly user?: User | undefined
  readonly assistant?: Assistant | undefined
  /** The latest answer that came to its end. */
  readonly finished?: Assistant | undefined
  /** What was asked for since then, besides an answer. */
  readonly tasks: ReadonlyArray<CompactionPart | SubtaskPart>
}

const latestOf = <M extends Message>(messages: ReadonlyArray<M>): M | undefined =>
  messages.reduce<M | undefined>(
    (latest, message) => (latest && !isChronologicallyAfter(message, latest) ? latest : message),
    undefined,
  )

/** In whatever order the messages come. */
export const latest = (messages: ReadonlyArray<WithParts>): Latest => {
  const records = messages.map(({ info }) => info)
  const answers = records.filter((info) => info.role === "assistant")
  const finished = latestOf(answers.filter(({ finish }) => finish))
  return {
    user: latestOf(records.filter((info) => info.role === "user")),
    assistant: latestOf(answers),
    finished,
    tasks: messages
      .filter(({ info }) => !finished || isChronologicallyAfter(info, finished))
      .flatMap(({ parts }) => parts.filter((part) => part.type === "compaction" || part.type === "subtask")),
  }
}
