/**
 * What a model sees of a long conversation. A compaction is a request of the user's side that an assistant's summary
 * completes: from then on the two stand for everything before them, save for the latest messages that the request keeps.
 */
import { Effect, Stream } from "effect"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import type { Message, WithParts } from "../record/Message.ts"
import type { CompactionPart } from "../record/Part.ts"
import { newestFirst } from "./MessageHistory.ts"

const compactionOf = ({ info, parts }: WithParts): CompactionPart | undefined =>
  info.role === "user" ? parts.find((part) => part.type === "compaction") : undefined

/** The request that a message completes. */
const completedBy = (info: Message) =>
  info.role === "assistant" && info.summary && info.finish && !info.error ? info.parentID : undefined

/** Says at which message to stop, when asked about one after the other from the latest on. */
const reachesBeginning = () => {
  const completed = new Set<string>()
  let firstKept: string | undefined
  return (message: WithParts): boolean => {
    const { id } = message.info
    if (firstKept !== undefined) return id === firstKept
    const request = completedBy(message.info)
    if (request) completed.add(request)
    const compaction = completed.has(id) ? compactionOf(message) : undefined
    firstKept = compaction?.tail_start_id
    return compaction !== undefined && (firstKept === undefined || firstKept === id)
  }
}

/** Where the kept messages begin. When the first of them was deleted, the next one takes its place. */
const firstKeptIn = (messages: ReadonlyArray<WithParts>, firstKept: string | undefined, request: number) => {
  const index = messages.findIndex(({ info }) => info.id === firstKept)
  if (index !== -1 || firstKept === undefined) return index
  return messages.findIndex(({ info }, place) => place === request || info.id > firstKept)
}

/** Puts the kept messages behind the summary, though they are older. */
const keptAfterSummary = (messages: ReadonlyArray<WithParts>): ReadonlyArray<WithParts> => {
  const request = messages.findLastIndex((message) => compactionOf(message)?.tail_start_id !== undefined)
  const compaction = messages[request]
  if (!compaction) return messages
  const firstKept = compactionOf(compaction)?.tail_start_id
  const kept = firstKeptIn(messages, firstKept, request)
  const summary = messages.findIndex(
    ({ info }, index) =>
      index > request && info.role === "assistant" && info.summary === true && info.parentID === compaction.info.id,
  )
  if (kept === -1 || kept > request || summary === -1) return messages
  return [...messages.slice(request, summary + 1), ...messages.slice(kept, request), ...messages.slice(summary + 1)]
}

/** Takes the latest message first and gives the oldest first. */
export const filterCompacted = (messages: Iterable<WithParts>): ReadonlyArray<WithParts> => {
  const isLast = reachesBeginning()
  const seen: Array<WithParts> = []
  for (const message of messages) {
    seen.push(message)
    if (isLast(message)) break
  }
  return keptAfterSummary(seen.reverse())
}

/** The same for a stored session, of which it reads no more than that. */
export const filterCompactedEffect = (sessionID: SessionID) =>
  Effect.suspend(() =>
    newestFirst(sessionID).pipe(
      Stream.takeUntil(reachesBeginning()),
      Stream.catchTag("NotFoundError", () => Stream.empty),
      Stream.runCollect,
      Effect.map((messages) => keptAfterSummary(messages.reverse())),
    ),
  )
