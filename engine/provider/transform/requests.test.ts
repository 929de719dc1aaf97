import { assert, describe, it } from "@effect/vitest"
import type { LanguageModelV4CallOptions } from "@ai-sdk/provider"
import { loadBuiltIn } from "../client/clientPackages.ts"
import { deepMerge } from "../deepMerge.ts"
import { modelOf } from "../testing/modelOf.ts"
import * as ProviderTransform from "./ProviderTransform.ts"

const settings = { apiKey: "k", region: "us-east-1", project: "p", location: "us-central1", resourceName: "r" }

/** What a client package sends for a call with this variant. */
const requestOf = async (provider: string, npm: string, id: string, variant?: string) => {
  let body: Record<string, unknown> = {}
  const make = await loadBuiltIn(npm)
  const fetch = async (_: unknown, init?: RequestInit) => {
    body = JSON.parse(String(init?.body))
    return Response.json({}, { status: 400 })
  }
  const address = npm === "@ai-sdk/openai-compatible" ? { baseURL: "https://models.example" } : {}
  const client = make?.({ name: provider, ...settings, ...address, fetch })
  const model = modelOf(provider, npm, id)
  const base = ProviderTransform.options({ model, sessionID: "ses", providerOptions: {} })
  const options = deepMerge(base, (variant && ProviderTransform.variants(model)[variant]) || {})
  const call: LanguageModelV4CallOptions = {
    prompt: [{ role: "user", content: [{ type: "text", text: "Hello" }] }],
    providerOptions: ProviderTransform.providerOptions(model, options) as {},
  }
  const language = client?.languageModel(id) as { readonly doStream: (options: object) => PromiseLike<unknown> }
  // The answer is a refusal.
  await Promise.resolve(language.doStream(call)).catch(() => {})
  return body
}

const thinking = { type: "adaptive", display: "summarized" }

describe("the options of a call arrive at the provider", () => {
  for (const [provider, npm, id, variant, expected] of [
    ["openai", "@ai-sdk/openai", "gpt-5.2", "high", { reasoning: { effort: "high", summary: "auto" }, store: false }],
    [
      "azure",
      "@ai-sdk/azure",
      "gpt-5.2",
      "low",
      { reasoning: { effort: "low", summary: "auto" }, prompt_cache_key: "ses" },
    ],
    ["anthropic", "@ai-sdk/anthropic", "claude-opus-4-7", "max", { thinking, output_config: { effort: "max" } }],
    [
      "anthropic",
      "@ai-sdk/anthropic",
      "claude-sonnet-4-5",
      "high",
      { thinking: { type: "enabled", budget_tokens: 16_000 } },
    ],
    [
      "amazon-bedrock",
      "@ai-sdk/amazon-bedrock",
      "anthropic.claude-opus-4-7",
      "low",
      { additionalModelRequestFields: { thinking, output_config: { effort: "low" } } },
    ],
    [
      "google",
      "@ai-sdk/google",
      "gemini-3-pro",
      "low",
      { generationConfig: { thinkingConfig: { includeThoughts: true, thinkingLevel: "low" } } },
    ],
    [
      "google-vertex",
      "@ai-sdk/google-vertex",
      "gemini-2.5-flash",
      "max",
      { generationConfig: { thinkingConfig: { includeThoughts: true, thinkingBudget: 24_576 } } },
    ],
    [
      "openrouter",
      "@openrouter/ai-sdk-provider",
      "x-ai/grok",
      "high",
      { reasoning: { effort: "high" }, usage: { include: true } },
    ],
    ["xai", "@ai-sdk/xai", "grok-4", "high", { reasoning: { effort: "high" }, prompt_cache_key: "ses" }],
    [
      "mistral",
      "@ai-sdk/mistral",
      "mistral-medium-2604",
      "high",
      { reasoning_effort: "high", prompt_cache_key: "ses" },
    ],
    ["groq", "@ai-sdk/groq", "gpt-oss", "low", { reasoning_effort: "low" }],
    ["cerebras", "@ai-sdk/cerebras", "gpt-oss", "low", { reasoning_effort: "low", prompt_cache_key: "ses" }],
    ["deepinfra", "@ai-sdk/deepinfra", "gpt-oss", "low", { reasoning_effort: "low", prompt_cache_key: "ses" }],
    ["togetherai", "@ai-sdk/togetherai", "gpt-oss", "low", { reasoning_effort: "low" }],
    ["my.endpoint", "@ai-sdk/openai-compatible", "gpt-oss", "low", { reasoning_effort: "low" }],
    [
      "zhipuai",
      "@ai-sdk/openai-compatible",
      "glm-5.2",
      "none",
      { thinking: { type: "disabled" }, reasoning_effort: "none" },
    ],
    [
      "zhipuai",
      "@ai-sdk/openai-compatible",
      "glm-5.2",
      undefined,
      { thinking: { type: "enabled", clear_thinking: false } },
    ],
  ] as const)
    it(`${id} through ${npm} at ${provider}${variant ? `, ${variant}` : ""}`, async () => {
      assert.deepInclude(await requestOf(provider, npm, id, variant), expected)
    })
})
