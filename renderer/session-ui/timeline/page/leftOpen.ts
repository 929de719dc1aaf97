/** An engine that was killed leaves answers open. In an idle session nothing goes on, whatever its records say. */
import type { AssistantMessage, Message, Part, SessionStatus } from "@vantelo/engine/client/operations"
import { isPending } from "../parts/isPending.ts"

const isLeftOpen = (message: Message, status: SessionStatus): message is AssistantMessage =>
  status.type === "idle" && message.role === "assistant" && message.time.completed === undefined

/** The message, which counts as stopped if it was left open. */
export const messageAsItStands = (message: Message, status: SessionStatus): Message =>
  isLeftOpen(message, status)
    ? { ...message, error: { name: "MessageAbortedError", data: { message: "Aborted" } } }
    : message

/** The part, whose tool no longer runs if its message was left open. */
export const partAsItStands = (part: Part, message: Message | undefined, status: SessionStatus): Part => {
  if (part.type !== "tool" || !isPending(part.state.status) || !message || !isLeftOpen(message, status)) return part
  const { input } = part.state
  return { ...part, state: { status: "error", input, error: "Tool execution aborted", time: { start: 0, end: 0 } } }
}
