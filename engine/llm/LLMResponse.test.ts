/*
 * Feeds short event streams to `LLMResponse` and checks what the fold makes of them: the order and
 * text of the parts, metadata, finish reason and usage. The streams are deliberately irregular,
 * with missing starts, late deltas and ends without a beginning, because the fold has to cope with
 * these. The last cases cover a round trip through JSON and the arithmetic of `Usage`.
 */
import { Schema } from "effect"
import { assert, describe, it } from "vitest"
import { LLMEvent } from "./LLMEvent.ts"
import { LLMResponse } from "./LLMResponse.ts"
import { Usage } from "./Usage.ts"

const { textStart, textDelta, textEnd, reasoningDelta, toolCall, toolResult, toolInputEnd } = LLMEvent
const { stepFinish, finish, providerError } = LLMEvent

/**
 * Appends a finish, since without one `fromEvents` yields nothing, and shortens each part to a
 * string that shows its kind and text.
 */
const contentOf = (...events: ReadonlyArray<LLMEvent>) =>
  LLMResponse.fromEvents([...events, finish({ reason: "stop" })])?.message.content.map((part) => {
    if (part.type === "text" || part.type === "reasoning") return `${part.type}: ${part.text}`
    return part.type
  })

describe("a response", () => {
  it("holds its parts in the order in which they began, however they interleave", () => {
    // Text `a` and reasoning `a` share an id but remain two parts. Text `b` begins with a delta,
    // without a start. The piece "st" arrives after the end of `a` and still completes "fir" to
    // "first" in the first place.
    const content = contentOf(
      textStart({ id: "a" }),
      reasoningDelta({ id: "a", text: "thin" }),
      textDelta({ id: "b", text: "second" }),
      textDelta({ id: "a", text: "fir" }),
      toolCall({ id: "c", name: "look", input: {} }),
      reasoningDelta({ id: "a", text: "king" }),
      textEnd({ id: "a" }),
      textDelta({ id: "a", text: "st" }),
      toolResult({ id: "c", name: "look", result: { type: "json", value: 1 } }),
    )
    assert.deepStrictEqual(content, ["text: first", "reasoning: thinking", "text: second", "tool-call", "tool-result"])
  })

  it("ignores the end of a block that never began", () => {
    // An end alone must not create an empty part.
    assert.deepStrictEqual(contentOf(textEnd({ id: "a" }), toolInputEnd({ id: "b", name: "look" })), [])
  })

  it("keeps the latest metadata of a block", () => {
    const metadata = (signature: number) => ({ anthropic: { signature } })
    const response = LLMResponse.fromEvents([
      textStart({ id: "a", providerMetadata: metadata(1) }),
      textDelta({ id: "a", text: "x" }),
      textEnd({ id: "a", providerMetadata: metadata(2) }),
      finish({ reason: "stop" }),
    ])
    // The metadata of the end, 2, replaces that of the start, 1; the delta between them carries
    // none.
    assert.deepInclude(response?.message.content[0], { text: "x", providerMetadata: metadata(2) })
  })

  // A provider error ends the stream as "error" only while no finish is there: a later finish
  // overrides it, and an earlier one stands. The end of a step does not end the response, so it
  // leaves no response at all, just like an empty stream.
  it.for([
    ["error", [providerError({ message: "" })]],
    ["stop", [providerError({ message: "" }), finish({ reason: "stop" })]],
    ["length", [finish({ reason: "length" }), providerError({ message: "" })]],
    [undefined, [stepFinish({ index: 0, reason: "stop" })]],
    [undefined, []],
  ] as const)("ends with %s", ([reason, events]) => {
    assert.strictEqual(LLMResponse.fromEvents(events)?.finishReason, reason)
  })

  it("reports the latest usage, never a sum", () => {
    const step = stepFinish({ index: 0, reason: "stop", usage: { inputTokens: 5 } })
    // The step reports 5. A finish without usage leaves that in place, and one with 7 replaces it
    // rather than making 12.
    const usageAfter = (last: LLMEvent) => LLMResponse.fromEvents([step, last])?.usage?.inputTokens
    assert.strictEqual(usageAfter(finish({ reason: "stop" })), 5)
    assert.strictEqual(usageAfter(finish({ reason: "stop", usage: { inputTokens: 7 } })), 7)
  })

  it("survives being written and read", () => {
    const response = LLMResponse.fromEvents([
      textDelta({ id: "a", text: "x" }),
      toolCall({ id: "b", name: "look", input: { at: 1 } }),
      finish({ reason: "tool-calls", usage: { outputTokens: 3 } }),
    ])!
    // `toCodecJson` derives a form that JSON can carry, and `fromJsonString` adds the step to and
    // from a string.
    const codec = Schema.fromJsonString(Schema.toCodecJson(LLMResponse))
    const read = Schema.decodeSync(codec)(Schema.encodeSync(codec)(response))
    // `text` and `toolCalls` are getters on the class, so reading them shows that decoding
    // restored an instance, not just its fields. No reasoning tokens were reported, so all 3
    // output tokens count as visible.
    assert.strictEqual(read.text, "x")
    assert.strictEqual(read.toolCalls[0]?.name, "look")
    assert.strictEqual(read.usage?.visibleOutputTokens, 3)
  })
})

describe("usage", () => {
  it("never has less than no visible output", () => {
    // 10 less 25 would be -15, which is held at 0. With no counts at all the result is 0 as well,
    // not absent.
    assert.strictEqual(Usage.from({ outputTokens: 10, reasoningTokens: 25 }).visibleOutputTokens, 0)
    assert.strictEqual(new Usage().visibleOutputTokens, 0)
  })
})
