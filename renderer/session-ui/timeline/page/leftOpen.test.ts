import type { Message, Part, SessionStatus } from "@vantelo/engine/client/operations"
import { expect, it } from "vitest"
import { messageAsItStands, partAsItStands } from "./leftOpen.ts"

const answer = (completed?: number) => ({ role: "assistant", time: { created: 1, completed } }) as unknown as Message
const call = { type: "tool", state: { status: "running", input: { command: "ls" } } } as unknown as Part

it.each<[string, Message, SessionStatus["type"], boolean]>([
  ["an answer that a killed engine left open counts as stopped", answer(), "idle", true],
  ["an answer that is being written goes on", answer(), "busy", false],
  ["an answer that is complete stays as it is", answer(2), "idle", false],
])("%s", (_, message, type, isStopped) => {
  const status = { type } as SessionStatus
  expect("error" in messageAsItStands(message, status)).toBe(isStopped)
  expect(partAsItStands(call, message, status)).toMatchObject({ state: { status: isStopped ? "error" : "running" } })
})
