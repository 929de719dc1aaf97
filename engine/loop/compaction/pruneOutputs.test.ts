/*
 * Builds conversations from tool outputs of known size and checks which of them are chosen for
 * pruning, and in which order. Each output carries its size as its title, so a result reads as a
 * list of token counts.
 */
import { assert, it } from "vitest"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import type { WithParts } from "../../session/record/Message.ts"
import type { ToolPart } from "../../session/record/Part.ts"
import { answer, partOf, question } from "../../session/testing/sessionStore.ts"
import { outputsToPrune } from "./pruneOutputs.ts"

const user = question(SessionID.make("ses_1"))

const output = (tokens: number, tool = "read", compacted?: number) =>
  partOf<ToolPart>(user, {
    type: "tool",
    tool,
    callID: "",
    state: {
      status: "completed",
      input: {},
      output: "word".repeat(tokens),
      title: `${tokens}`,
      metadata: {},
      time: { start: 0, end: 0, compacted },
    },
  })

/** One turn, and two later ones that are never touched. */
const conversation = (parts: ReadonlyArray<ToolPart>, summary = false): ReadonlyArray<WithParts> => [
  { info: user, parts: [] },
  { info: answer(user, { summary }), parts },
  { info: user, parts: [] },
  { info: answer(user), parts: [output(50_000)] },
  { info: user, parts: [] },
]

const pruned = (messages: ReadonlyArray<WithParts>) =>
  outputsToPrune(messages).parts.map(({ state }) => (state.status === "completed" ? Number(state.title) : 0))

it("the latest outputs stay, and older ones go if that is worth it", () => {
  const newestLast = [output(10_000), output(15_000), output(30_000)]
  assert.deepStrictEqual(pruned(conversation(newestLast)), [15_000, 10_000])
  // The newest 30,000 stay within the protected 40,000. The other two come to 15,000 + 4000 =
  // 19,000, which doesn't exceed the minimum of 20,000, so nothing goes.
  assert.deepStrictEqual(pruned(conversation([output(4000), ...newestLast.slice(1)])), [])
  assert.deepStrictEqual(pruned(conversation([output(90_000, "skill")])), [])
  // Counted from the newest, 45,000 already exceeds 40,000 and goes. The compacted output before
  // it ends the search, so the 90,000 are never reached.
  assert.deepStrictEqual(pruned(conversation([output(90_000), output(1, "read", 1), output(45_000)])), [45_000])
  assert.deepStrictEqual(pruned(conversation(newestLast, true)), [])
})
