/*
 * Pins down how requests are patched and decoded, and how messages are built from loose input.
 * Both halves check identity as well as content: where nothing has to change, the same object must
 * come back.
 */
import { Effect, Schema } from "effect"
import { assert, describe, it } from "vitest"
import { SystemPart, ToolResultPart } from "./Content.ts"
import { LLMRequest } from "./LLMRequest.ts"
import { Message } from "./Message.ts"
import { Model } from "./Model.ts"
import { plainRoute } from "./testing/plainRoute.ts"

const model = Model.make({ id: "m", provider: "p", route: plainRoute })
const fields = { model, system: SystemPart.content("Be brief"), messages: [Message.user("Hello")], tools: [] }

describe("a request", () => {
  const request = new LLMRequest({ ...fields, id: "first" })

  it("changes only what a patch names, and never loses its model", () => {
    // Strict equality: an empty patch must not make a copy.
    assert.strictEqual(LLMRequest.update(request, {}), request)
    // Both fields are named with `undefined`, yet only the id is cleared; the model falls back to
    // the old one.
    const updated = LLMRequest.update(request, { id: undefined, model: undefined, cache: "none" })
    assert.deepStrictEqual([updated.id, updated.model, updated.cache], [undefined, model, "none"])
    assert.deepStrictEqual(updated.messages, request.messages)
  })

  it("asks for a model where it gets something else", () => {
    // The spread has the fields of the model but not its prototype, so the instance check refuses
    // it.
    const read = Schema.decodeEffect(LLMRequest)({ ...fields, model: { ...model } })
    assert.include(Effect.runSync(Effect.flip(read)).message, "LLM.Model")
  })
})

describe("a message", () => {
  it("takes a text, a part or several, and stays what it is", () => {
    const hello = Message.text("Hello")
    for (const content of ["Hello", hello, [hello]]) assert.deepStrictEqual(Message.user(content).content, [hello])
    const message = Message.assistant([])
    assert.strictEqual(Message.make(message), message)
  })

  it("of a tool holds one result, made of whatever the tool gave", () => {
    const part = ToolResultPart.make({ id: "a", name: "look", result: "no", resultType: "error" })
    assert.deepInclude(part, { type: "tool-result", result: { type: "error", value: "no" } })
    // A finished part and the plain input for one must lead to the same content; the second has no
    // `type`, which marks it as input.
    for (const given of [part, { id: "a", name: "look", result: part.result }]) {
      assert.deepStrictEqual(Message.tool(given).content, [part])
    }
  })
})
