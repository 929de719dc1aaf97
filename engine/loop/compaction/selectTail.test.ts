/*
 * Runs the selection on a single long turn and checks both its speed and the place where the turn
 * is cut.
 */
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import type { ToolPart } from "../../session/record/Part.ts"
import { opus } from "../../session/testing/model.ts"
import { answer, partOf, question, text } from "../../session/testing/sessionStore.ts"
import { selectTail } from "./selectTail.ts"

const user = question(SessionID.make("ses_1"))

const step = (output: string) => {
  const info = answer(user)
  const state = { status: "completed", input: {}, output, title: "", metadata: {}, time: { start: 1, end: 2 } } as const
  return { info, parts: [partOf<ToolPart>(info, { type: "tool", callID: info.id, tool: "read", state })] }
}

it.effect("the end of a turn of a thousand steps is found without holding up the engine", () =>
  Effect.gen(function* () {
    // An output has 1000 characters. With the JSON of its message around it, about 24 steps fill
    // the budget of 8000 tokens, some 333 for each.
    const steps = Array.from({ length: 1000 }, () => step("word ".repeat(200)))
    const messages = [{ info: user, parts: [text(user, "Begin")] }, ...steps]
    const begun = performance.now()
    const { head, tail_start_id } = yield* selectTail(messages, {}, opus)
    assert.isBelow(performance.now() - begun, 1000)
    // A quarter of what the model can read would be more than the 8000 tokens that stay at most.
    assert.approximately(messages.length - head.length, 24, 6)
    // The head ends where the tail begins, so its length is also the index of the first message
    // that stays.
    assert.strictEqual(tail_start_id, messages[head.length]!.info.id)
  }),
)
