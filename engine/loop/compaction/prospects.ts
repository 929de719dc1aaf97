/** Whether a summary would make room, as far as the last one tells. */
import type { Assistant, WithParts } from "../../session/record/Message.ts"
import type { Compaction } from "../processor/SessionProcessor.ts"

const isSummary = ({ info }: WithParts) =>
  info.role === "assistant" && info.summary === true && info.finish !== undefined && !info.error

const answersIn = (messages: ReadonlyArray<WithParts>) =>
  messages
    .map(({ info }) => info)
    .filter((info): info is Assistant => info.role === "assistant" && !info.summary && info.finish !== undefined)
    .filter(({ error }) => !error)

const isPrompt = ({ info, parts }: WithParts) =>
  info.role === "user" && !parts.some(({ type }) => type === "compaction")

const lastSummary = (history: ReadonlyArray<WithParts>) => {
  const summary = history.findLast(isSummary)?.info
  if (summary?.role !== "assistant") return undefined
  const request = history.find(({ info }) => info.id === summary.parentID)
  return {
    later: history.filter(({ info }) => info.time.created > summary.time.created),
    followedRefusal: request?.parts.some((part) => part.type === "compaction" && part.overflow) ?? false,
  }
}

/** In so few steps, nobody gets further than before. */
const FEW_STEPS = 3

/**
 * Whether a refusal now would mean that the last summary didn't help: the one before it led to that summary, and since then
 * the model has hardly done more than read the same once again.
 */
export const isBackAtLimit = (history: ReadonlyArray<WithParts>): boolean => {
  const last = lastSummary(history)
  return (
    last !== undefined &&
    last.followedRefusal &&
    answersIn(last.later).length <= FEW_STEPS &&
    last.later.filter(isPrompt).length <= 1
  )
}

/**
 * When even the first answer after a summary fills the context, another summary would change nothing: the loop goes on until
 * the provider refuses. A summary that followed a refusal leaves out everything large; if the next request is refused
 * all the same, that is final, until the user says something else.
 */
export const prospects = (history: ReadonlyArray<WithParts>, isFull: (answer: Assistant) => boolean): Compaction => {
  const last = lastSummary(history)
  if (!last) return { whenFull: true, whenRefused: true }
  const { later, followedRefusal } = last
  const since = answersIn(later)
  const isNews = since.length > 0 || later.filter(isPrompt).length > 1
  return { whenFull: since.some((answer) => !isFull(answer)), whenRefused: isNews || !followedRefusal }
}
