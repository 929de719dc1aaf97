/** Ends what an engine that was killed left open, so that models and people see that nothing goes on there. */
import { Effect } from "effect"
import * as MessageError from "../foundation/MessageError.ts"
import type { Assistant, WithParts } from "../session/record/Message.ts"
import { type Services, storeBrokenStep } from "./brokenStep.ts"
import { interrupted } from "./processor/ToolCalls.ts"

const aborted = new MessageError.AbortedError({ message: "Aborted" }).toObject()

/** An answer that had come to its end only lacks the time. */
const ended = (answer: Assistant, isSubtask: boolean): Assistant => ({
  ...answer,
  time: { ...answer.time, completed: Date.now() },
  ...(answer.finish === undefined && answer.error === undefined && { error: aborted }),
  // The task isn't begun anew.
  ...(isSubtask && { finish: answer.finish ?? "tool-calls" }),
})

export const closeLeftovers = Effect.fnUntraced(function* (services: Services, history: ReadonlyArray<WithParts>) {
  const { sessions } = services
  for (const message of history) {
    const { info, parts } = message
    if (info.role !== "assistant" || info.time.completed !== undefined) continue
    // The first write to the message would hide when the engine was killed.
    yield* storeBrokenStep(services, message)
    const open = parts.filter(
      (part) => part.type === "tool" && (part.state.status === "pending" || part.state.status === "running"),
    )
    for (const part of open) if (part.type === "tool") yield* sessions.updatePart(interrupted(part))
    const request = history.find((message) => message.info.id === info.parentID)
    yield* sessions.updateMessage(ended(info, request?.parts.some(({ type }) => type === "subtask") ?? false))
  }
})
