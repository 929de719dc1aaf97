import { assert, describe, it } from "vitest"
import { LLMEvent } from "../LLMEvent.ts"
import * as Lifecycle from "./Lifecycle.ts"
import * as ToolStream from "./ToolStream.ts"

const typesOf = (events: ReadonlyArray<LLMEvent>) => events.map(({ type }) => type)

describe("the blocks of an answer", () => {
  it("begin before their first piece, and end before the answer does", () => {
    const events: Array<LLMEvent> = []
    const thinking = Lifecycle.reasoningDelta(Lifecycle.initial(), events, "r", "Hm", { a: { signature: "s" } })
    const ended = Lifecycle.reasoningEnd(Lifecycle.reasoningEnd(thinking, events, "r"), events, "r")
    const open = Lifecycle.textDelta(Lifecycle.textDelta(ended, events, "t", "On"), events, "t", "ce")
    const closed = Lifecycle.finish(open, events, { reason: "stop" })
    assert.deepStrictEqual(typesOf(events), [
      ...["step-start", "reasoning-start", "reasoning-delta", "reasoning-end"],
      ...["text-start", "text-delta", "text-delta", "text-end", "step-finish", "finish"],
    ])
    assert.deepStrictEqual(closed, Lifecycle.initial())
  })

  it("need not be there", () => {
    const events: Array<LLMEvent> = []
    Lifecycle.finish(Lifecycle.initial(), events, { reason: "stop" })
    assert.deepStrictEqual(typesOf(events), ["step-start", "step-finish", "finish"])
  })
})

describe("a tool call in pieces", () => {
  const appended = (result: ReturnType<typeof ToolStream.appendOrStart>) => {
    if (ToolStream.isError(result)) throw result
    return result
  }

  it("is told from its first piece on, and whole in the end", () => {
    const first = appended(ToolStream.appendOrStart("r", {}, 0, { id: "c", name: "save", text: "" }, "missing"))
    const second = appended(ToolStream.appendOrStart("r", first.tools, 0, { text: '{"a":' }, "missing"))
    const third = appended(ToolStream.appendExisting("r", second.tools, 0, "1}", "missing"))
    assert.deepStrictEqual(typesOf([...first.events, ...second.events, ...third.events]), [
      ...["tool-input-start", "tool-input-delta", "tool-input-delta"],
    ])
    const { tools, events } = ToolStream.finish(third.tools, 0)
    const call = LLMEvent.toolCall({ id: "c", name: "save", input: { a: 1 } })
    assert.deepStrictEqual(events?.at(-1), call)
    assert.deepStrictEqual(ToolStream.finish(tools, 0), { tools: {}, events: undefined })
  })

  it("without a beginning is an error", () => {
    for (const result of [
      ToolStream.appendOrStart("r", {}, 0, { name: "save", text: "{" }, "no id"),
      ToolStream.appendExisting("r", {}, 0, "{", "no id"),
      ToolStream.appendExisting("r", {}, "constructor", "{", "no id"),
    ]) {
      assert.include(String(result), "no id")
    }
  })

  it("ends in the provider's order, with plain line breaks and a last comma understood, and as it came if it can't be read", () => {
    const named = (id: string, input: string) => ({ id, name: "save", input })
    const pending = [2, 0, 1].reduce(
      (tools, key) => ToolStream.start(tools, key, named(`c${key}`, "")),
      ToolStream.empty(),
    )
    const loose = ToolStream.start(pending, 3, named("c3", '{"a": "one\n,}two", }'))
    const broken = ToolStream.start(loose, 4, named("c4", '{"a": '))
    const calls = ToolStream.finishAll(broken).events?.flatMap((event) => (event.type === "tool-call" ? [event] : []))
    assert.deepStrictEqual(
      calls?.map(({ id, input }) => [id, input]),
      [
        ["c0", {}],
        ["c1", {}],
        ["c2", {}],
        ["c3", { a: "one\n,}two" }],
        ["c4", '{"a": '],
      ],
    )
  })
})
