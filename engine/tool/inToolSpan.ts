import { Effect } from "effect"
import type { ToolContext } from "./ToolContext.ts"

/** One span for each call, whoever wrote the tool. */
export const inToolSpan = (id: string, { sessionID, messageID, callID }: ToolContext) =>
  Effect.withSpan("Tool.execute", {
    attributes: {
      "tool.name": id,
      "session.id": sessionID,
      "message.id": messageID,
      ...(callID !== undefined && { "tool.call_id": callID }),
    },
  })
