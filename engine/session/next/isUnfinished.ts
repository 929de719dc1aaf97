import type * as SessionMessage from "./SessionMessage.ts"

/** An engine that ended in the middle leaves a prompt without an answer, or a step without an end. */
export const isUnfinished = (messages: ReadonlyArray<SessionMessage.Message>): boolean => {
  const last = messages.findLast(({ type }) => type === "user" || type === "assistant")
  if (last?.type !== "assistant") return last !== undefined
  return last.error === undefined && (last.time.completed === undefined || last.finish === "tool-calls")
}
