import { ConfigProvider, Effect } from "effect"
import type { HttpClientRequest } from "effect/http/HttpClientRequest"
import { assert, describe, it } from "vitest"
import * as LLM from "../LLM.ts"
import type { Model } from "../Model.ts"
import { prepare } from "../route/LLMClient.ts"
import { AmazonBedrock, Anthropic, Azure, Google, OpenAI, OpenAICompatible, OpenRouter, XAI } from "./providers.ts"

const environment = ConfigProvider.layer(
  ConfigProvider.fromEnv({ env: { OPENAI_API_KEY: "openai", XAI_API_KEY: "xai", ANTHROPIC_API_KEY: "anthropic" } }),
)

/** Where a question to a model goes, and with which key. */
const wayTo = (model: Model) => {
  const request = LLM.request({ model, prompt: "Hi" })
  const { route } = model
  const prepared = Effect.flatMap(route.bodyOf(request), (body) => route.prepareTransport(body, request))
  const { url, headers } = (Effect.runSync(Effect.provide(prepared, environment)) as { request: HttpClientRequest })
    .request
  const names = ["authorization", "x-api-key", "api-key", "x-goog-api-key"]
  return [url, ...names.flatMap((name) => (headers[name] ? [`${name}: ${headers[name]}`] : []))]
}

const apiKey = "key"
const aws = { accessKeyId: "id", secretAccessKey: "secret" }
const resource = { apiKey, resourceName: " mine ", apiVersion: "2030-01-01" }

describe("a provider's model is asked at its place, with its key", () => {
  it.for<[Model, string, string]>([
    [OpenAI.model("m"), "https://api.openai.com/v1/responses", "authorization: Bearer openai"],
    [
      OpenAI.configure({ apiKey, baseURL: "https://a/v2", queryParams: { q: "1" } }).chat("m"),
      "https://a/v2/chat/completions?q=1",
      "authorization: Bearer key",
    ],
    [
      OpenAI.configure({ apiKey, baseURL: "https://a" }).configure().model("m"),
      "https://api.openai.com/v1/responses",
      "authorization: Bearer openai",
    ],
    [Anthropic.model("m"), "https://api.anthropic.com/v1/messages", "x-api-key: anthropic"],
    [
      Azure.configure(resource).model("m"),
      "https://mine.openai.azure.com/openai/v1/responses?api-version=2030-01-01",
      "api-key: key",
    ],
    [
      Azure.configure({ ...resource, useCompletionUrls: true, queryParams: { "api-version": "v1" } }).model("m"),
      "https://mine.openai.azure.com/openai/v1/chat/completions?api-version=v1",
      "api-key: key",
    ],
    [
      OpenAICompatible.groq.configure({ apiKey, provider: "other" }).model("m"),
      "https://api.groq.com/openai/v1/chat/completions",
      "authorization: Bearer key",
    ],
    [
      OpenRouter.configure({ apiKey }).model("m"),
      "https://openrouter.ai/api/v1/chat/completions",
      "authorization: Bearer key",
    ],
    [
      AmazonBedrock.configure({ apiKey, credentials: { ...aws, region: "eu-west-1" } }).model("m:0"),
      "https://bedrock-runtime.eu-west-1.amazonaws.com/model/m%3A0/converse-stream",
      "authorization: Bearer key",
    ],
    [
      Google.configure({ apiKey }).model("m"),
      "https://generativelanguage.googleapis.com/v1beta/models/m:streamGenerateContent?alt=sse",
      "x-goog-api-key: key",
    ],
    [XAI.model("m"), "https://api.x.ai/v1/responses", "authorization: Bearer xai"],
  ])("$1", ([model, ...way]) => {
    assert.deepStrictEqual(wayTo(model), way)
  })

  it("and a key for one place never goes to another", () => {
    for (const facade of [Azure.configure({ apiKey }), OpenAICompatible.configure({ apiKey, provider: "mine" })]) {
      assert.throws(() => facade.model("m"), /requires an endpoint baseURL/)
    }
  })
})

describe("OpenAI's models", () => {
  const reasoning = { effort: "medium", summary: "auto" }
  const bodyOf = (model: Model, providerOptions = {}): any =>
    Effect.runSync(prepare(LLM.request({ model, prompt: "Hi", providerOptions }))).body

  it.for([
    ["gpt-5.1", { reasoning, text: { verbosity: "low" } }],
    ["gpt-5-mini", { reasoning }],
    ["gpt-5.1-codex", { reasoning }],
    ["gpt-5-pro", {}],
    ["gpt-4o", {}],
  ] as const)("%s thinks by itself as %o", ([id, expected]) => {
    const { store, reasoning: thinking, text } = bodyOf(OpenAI.configure({ apiKey }).model(id))
    assert.deepStrictEqual(JSON.parse(JSON.stringify({ store, reasoning: thinking, text })), {
      store: false,
      ...expected,
    })
  })

  it("think as the caller wants", () => {
    const { model } = OpenAI.configure({ apiKey, providerOptions: { openai: { reasoningEffort: "high" } } })
    assert.deepStrictEqual(bodyOf(model("gpt-5.1")).reasoning, { effort: "high", summary: "auto" })
    assert.strictEqual(bodyOf(XAI.configure({ apiKey }).model("m"), { xai: { store: true } }).store, true)
  })
})

it("what OpenRouter passes on stands in the body", () => {
  const ask = (openrouter: object) => {
    const request = LLM.request({
      model: OpenRouter.configure({ apiKey }).model("m"),
      prompt: "Hi",
      providerOptions: { openrouter } as never,
    })
    const { usage, reasoning, prompt_cache_key: key } = Effect.runSync(prepare(request)).body as Record<string, unknown>
    return [usage, reasoning, key]
  }
  assert.deepStrictEqual(ask({ usage: true, promptCacheKey: "k", reasoning: { effort: "low" } }), [
    { include: true },
    { effort: "low" },
    "k",
  ])
  assert.deepStrictEqual(ask({ usage: "yes" }), [undefined, undefined, undefined])
})
