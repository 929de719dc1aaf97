import type { ModelMessage } from "ai"
import { Effect, Stream } from "effect"
import { assert, describe, it } from "vitest"
import { CacheHint } from "../../llm/CachePolicy.ts"
import { refuse } from "../../testing/answers.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import { modelOf } from "../testing/modelOf.ts"
import * as LLMNative from "./LLMNative.ts"
import * as LLMNativeRuntime from "./LLMNativeRuntime.ts"
import { nativeOptions } from "./nativeOptions.ts"

const [openai, anthropic, compatible] = ["@ai-sdk/openai", "@ai-sdk/anthropic", "@ai-sdk/openai-compatible"] as const

const providerOf = (id: string, changes: Partial<ProviderV1.Info> = {}): ProviderV1.Info => ({
  id: ProviderV2.ID.make(id),
  name: id,
  source: "api",
  env: [],
  key: "stored",
  options: {},
  models: {},
  ...changes,
})

const login = { type: "oauth" } as const
const ownFetch = { options: { fetch: () => {} } }

describe("the engine's own client", () => {
  it.for<[string, string, Partial<ProviderV1.Info>, typeof login | undefined, string | RegExp]>([
    ["openai", openai, {}, undefined, "stored"],
    ["openai", openai, { options: { apiKey: "configured" } }, undefined, "configured"],
    ["tessaret-go", compatible, {}, undefined, "stored"],
    ["openai", openai, ownFetch, login, "stored"],
    ["openai", openai, {}, login, /requires a provider fetch override/],
    ["anthropic", anthropic, ownFetch, login, /requires a provider fetch override/],
    ["openai", openai, { options: { apiKey: "" } }, undefined, /API key is not configured/],
    ["google", "@ai-sdk/google", {}, undefined, /provider is not openai, tessaret, or anthropic/],
    ["openai", "@ai-sdk/azure", {}, undefined, /provider package is not/],
  ])("takes or leaves calls to %s through %s with %o and %o: %s", ([id, npm, changes, auth, expected]) => {
    const status = LLMNativeRuntime.status({ model: modelOf(id, npm, "m"), provider: providerOf(id, changes), auth })
    if (typeof expected === "string") assert.deepInclude(status, { type: "supported", apiKey: expected })
    else assert.match(status.type === "unsupported" ? status.reason : "", expected)
  })

  const ask = async (changes: Partial<ProviderV1.Info>, auth?: typeof login) => {
    const model = modelOf("openai", openai, "m")
    const provider = providerOf("openai", changes)
    const call = { model, provider, auth, tools: {}, abort: new AbortController().signal }
    const messages: ReadonlyArray<ModelMessage> = [{ role: "user", content: "Hi" }]
    const llmClient = await Effect.runPromise(LLMNativeRuntime.client)
    const answer = LLMNativeRuntime.stream({ ...call, messages, llmClient })
    if (answer.type === "unsupported") return answer.reason
    const told = Effect.match(Stream.runCollect(answer.stream), {
      onSuccess: (events) => events.map((event) => (event.type === "text-delta" ? event.text : "")).join(""),
      onFailure: String,
    })
    return Effect.runPromise(told)
  }

  it("asks the way that a login brings along", async () => {
    await using model = await ScriptedModel.open(() => "Hello")
    const redirected: typeof fetch = (_, init) => fetch(`${model.baseURL}/responses`, init)
    assert.strictEqual(await ask({ options: { fetch: redirected } }, login), "Hello")
  })

  it("tells the user that an address leads to a web page", async () => {
    await using model = await ScriptedModel.open(() => refuse(200, { body: "<html>Welcome</html>" }))
    assert.match(await ask({ options: { baseURL: model.baseURL } }), /address leads to a web page/)
  })

  it("leaves an address with gaps to the model SDK", async () => {
    assert.match(await ask({ options: { baseURL: "https://${HOST}/v1" } }), /only the model SDK can send/)
  })
})

describe("a conversation of the model SDK", () => {
  const requestFor = (messages: ReadonlyArray<unknown>, npm: string = anthropic) =>
    LLMNative.request({ model: modelOf("acme", npm, "m"), messages: messages as ReadonlyArray<ModelMessage> })

  const marked = { providerOptions: { anthropic: { cacheControl: { type: "ephemeral" } }, other: "text" } }
  const cache = new CacheHint({ type: "ephemeral" })
  const result = (output: unknown) => ({ type: "tool-result", toolCallId: "c", toolName: "look", output })

  it("keeps its texts, marks and files where they belong", () => {
    const picture = { type: "file", mediaType: "image/png", data: { type: "data", data: "AAEC" } }
    const { system, messages } = requestFor([
      { role: "user", content: "Hi" },
      { role: "system", content: "Be brief", ...marked },
      { role: "user", content: [{ type: "text", text: "Look" }, picture], ...marked },
      { role: "tool", content: [result({ type: "content", value: [{ type: "text", text: "See" }, picture] })] },
      { role: "tool", content: [result({ type: "error-text", value: "Gone" }), result("plain")] },
    ])
    assert.deepStrictEqual(system, [{ type: "text", text: "Be brief", cache }])
    const [first, second, third, fourth] = messages.map(({ content }) => content)
    assert.deepStrictEqual(first, [{ type: "text", text: "Hi" }])
    assert.deepStrictEqual(second, [
      { type: "text", text: "Look", cache },
      { type: "media", mediaType: "image/png", data: "AAEC" },
    ])
    const file = { type: "file", uri: "data:image/png;base64,AAEC", mime: "image/png" }
    const results = [...third!, ...fourth!].map((part) => part.type === "tool-result" && part.result)
    assert.deepStrictEqual<unknown>(results, [
      { type: "content", value: [{ type: "text", text: "See" }, file] },
      { type: "error", value: "Gone" },
      { type: "json", value: "plain" },
    ])
  })

  it("keeps the user's words apart where texts are put together", () => {
    const content = ["Look at this", "a.txt: Hello"].map((text) => ({ type: "text", text }))
    const model = modelOf("acme", compatible, "m", { api: { id: "m", npm: compatible, url: "https://a" } })
    const { messages } = LLMNative.request({ model, messages: [{ role: "user", content }] as never })
    assert.deepStrictEqual(
      messages[0]?.content.map((part) => part.type === "text" && part.text),
      ["Look at this", "\na.txt: Hello"],
    )
  })

  it.for([
    [[{ role: "user", content: ["Hi"] }], anthropic, /only supports object content parts/],
    [[{ role: "user", content: [{ type: "song" }] }], anthropic, /does not support song content parts/],
    [[{ role: "user", content: [{ type: "file", data: 3 }] }], anthropic, /only supports file parts with string/],
    [[], compatible, /requires a base URL for acme\/m$/],
    [[], "@ai-sdk/cohere", /does not support provider package @ai-sdk\/cohere$/],
  ] as const)("that can't be asked is refused: %o through %s", ([messages, npm, message]) => {
    assert.throws(() => requestFor(messages, npm), message)
  })
})

describe("the options of a call", () => {
  it.for([
    [
      openai,
      { store: false, reasoningEffort: "max", forceReasoning: true, parallelToolCalls: false },
      {
        generation: { maxTokens: 9 },
        providerOptions: { openai: { store: false, include: ["reasoning.encrypted_content"] } },
        body: { parallel_tool_calls: false, reasoning: { effort: "max" } },
      },
    ],
    [
      compatible,
      { reasoningEffort: "high", thinking: { type: "enabled" }, temperature: 0, gone: undefined },
      {
        generation: { maxTokens: 9, temperature: 0 },
        body: { thinking: { type: "enabled" }, reasoning_effort: "high" },
      },
    ],
    [openai, { logprobs: 3 }, undefined],
    [anthropic, { thinking: { type: "adaptive" }, speed: "fast" }, undefined],
    [compatible, { stream: false }, undefined],
  ] as const)("through %s arrive or hold the call back: %o", ([npm, options, expected]) => {
    const converted = nativeOptions(npm, { acme: options }, { maxTokens: 9, temperature: 0.5 })
    assert.deepStrictEqual<unknown>(converted, expected)
  })
})
