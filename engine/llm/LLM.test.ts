import { Effect, Layer, Schema } from "effect"
import { assert, describe, it } from "vitest"
import { type Answer, call } from "../testing/answers.ts"
import * as ScriptedModel from "../testing/ScriptedModel.ts"
import * as Auth from "./Auth.ts"
import * as RequestExecutor from "./http/RequestExecutor.ts"
import * as LLM from "./LLM.ts"
import type { LLMError } from "./LLMError.ts"
import { Message } from "./Message.ts"
import * as OpenAIChat from "./protocols/OpenAIChat.ts"
import * as LLMClient from "./route/LLMClient.ts"

const layer = Layer.provide(LLMClient.layer, RequestExecutor.fetchLayer)
const City = Schema.Struct({ name: Schema.String, people: Schema.Finite })

const modelAt = (baseURL: string) =>
  OpenAIChat.route.with({ auth: Auth.bearer("key"), endpoint: { baseURL } }).model({ id: "m" })

const give = (input: object) => call(LLM.GENERATE_OBJECT_TOOL_NAME, input)
const rome = { name: "Rome", people: 3_000_000 }

describe("a value of the wanted form", () => {
  const ask = async (answer: Answer, wanted: LLM.Wanted<unknown>) => {
    await using server = await ScriptedModel.open(() => answer)
    const asked = LLM.generateObject({ model: modelAt(server.baseURL), prompt: "A city", ...wanted })
    const told = Effect.match(asked, {
      onSuccess: ({ object }) => object,
      onFailure: (error: LLMError) => error.message,
    })
    const result = await Effect.runPromise(Effect.provide(told, layer))
    const [{ body }] = server.requests as [ScriptedModel.Received]
    assert.deepInclude(body.tool_choice, { type: "function" })
    assert.lengthOf(body.tools, 1)
    return result
  }

  it("is what the model hands over first", async () => {
    assert.deepStrictEqual(await ask([give(rome), give({ name: "Oslo" })], { schema: City }), rome)
    assert.deepStrictEqual(await ask(give({ anything: 1 }), { jsonSchema: { type: "object" } }), { anything: 1 })
  })

  it.for([
    ["It is Rome.", /model did not call the forced `\w+` tool$/],
    [give({ name: "Rome" }), /tool input failed schema decode: Missing key/],
  ] as const)("is not made of %o", async ([answer, message]) => {
    assert.match(String(await ask(answer, { schema: City })), message)
  })
})

it("a request ends with its prompt", () => {
  const model = modelAt("http://127.0.0.1:1")
  const asked = LLM.request({
    model,
    system: "Be brief",
    messages: [Message.user("a"), Message.assistant("b")],
    prompt: "c",
  })
  assert.deepStrictEqual(
    asked.messages.map(({ role, content }) => [role, ...content.map((part) => "text" in part && part.text)]),
    [
      ["user", "a"],
      ["assistant", "b"],
      ["user", "c"],
    ],
  )
})
