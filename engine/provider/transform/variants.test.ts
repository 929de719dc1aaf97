/*
 * Checks which levels of reasoning a model gets, in what order, and with what options. Tables of
 * cases become one test each, and `modelOf` builds the model from a provider, a client package, an
 * id and optional changes. The first table looks only at the names of the levels that `variants`
 * gives, the second group at the token budgets among their options. The last one passes declared
 * options to `reasoningVariants` and compares the whole result.
 */
import { assert, describe, it } from "@effect/vitest"
import type { ReasoningOption } from "../catalog/CataluxDocument.ts"
import { modelOf } from "../testing/modelOf.ts"
import { reasoningVariants } from "./declaredVariants.ts"
import { variants } from "./variants.ts"

/**
 * Taken from the fourth parameter of `modelOf`, so that the tables fail to compile when that
 * changes.
 */
type Changes = Parameters<typeof modelOf>[3]

const [openai, compatible, anthropic] = ["@ai-sdk/openai", "@ai-sdk/openai-compatible", "@ai-sdk/anthropic"]
const [google, gateway, router] = ["@ai-sdk/google", "@ai-sdk/gateway", "@openrouter/ai-sdk-provider"]
const [copilot, bedrock] = ["@ai-sdk/github-copilot", "@ai-sdk/amazon-bedrock"]

describe("the levels of reasoning of a model", () => {
  // The fourth column holds the expected names in order, joined by spaces; an empty string means
  // that the model gets no levels. The fifth is left out where the defaults of `modelOf` will do.
  for (const [provider, npm, id, expected, changes] of [
    ["openai", openai, "gpt-4o", "", { capabilities: { reasoning: false } }],
    ["openai", openai, "gpt-5", "minimal low medium high"],
    ["openai", openai, "gpt-5-2025-08-07", "minimal low medium high"],
    ["openai", openai, "gpt-5-pro", "high"],
    ["openai", openai, "gpt-5.1", "none low medium high"],
    ["openai", openai, "gpt-5.2", "none low medium high xhigh"],
    ["openai", openai, "gpt-5.2-pro", "medium high xhigh"],
    ["openai", openai, "gpt-5.1-chat-latest", "medium"],
    ["openai", openai, "gpt-5.1-codex", "low medium high"],
    ["openai", openai, "gpt-5.1-codex-max", "low medium high xhigh"],
    ["openai", openai, "gpt-5.3-codex", "none low medium high xhigh"],
    ["openai", openai, "o3-deep-research", "medium"],
    ["openai", openai, "o9", "none low medium high xhigh", { release_date: "2026-01-01" }],
    ["meta", openai, "muse", "none minimal low medium high xhigh"],
    ["azure", "@ai-sdk/azure", "o1-mini", ""],
    ["anthropic", anthropic, "claude-opus-4-7", "low medium high xhigh max"],
    ["anthropic", anthropic, "claude-next", "low medium high xhigh max"],
    ["anthropic", anthropic, "claude-sonnet-4-6", "low medium high max"],
    ["anthropic", anthropic, "claude-opus-4-5-20251101", "low medium high"],
    ["anthropic", anthropic, "claude-3-7-sonnet", "high max"],
    ["github-copilot", anthropic, "claude-opus-4.7", "medium"],
    ["github-copilot", copilot, "gpt-5.2", "low medium high xhigh"],
    ["github-copilot", copilot, "gpt-5-mini", "low medium high", { release_date: "2025-08-07" }],
    ["github-copilot", copilot, "gemini-3-pro", ""],
    ["google", google, "gemini-3-flash", "minimal low medium high"],
    ["google", google, "gemini-3-pro-image-preview", "high"],
    ["google", google, "gemini-2.5-pro", "high max"],
    ["google", google, "gemini-2.0-flash-thinking", "low high"],
    ["vercel", gateway, "google/gemini-3-pro", "low high"],
    ["vercel", gateway, "anthropic/claude-sonnet-4", "high max"],
    ["zai", compatible, "glm-5.2", "none high max"],
    ["openrouter", router, "z-ai/glm-5.2", "high xhigh"],
    ["openrouter", router, "openai/gpt-5.1", "none low medium high"],
    ["openrouter", router, "x-ai/grok-3-mini", "low high"],
    ["moonshotai", anthropic, "kimi-k3", "low medium high xhigh max"],
    ["nvidia", compatible, "minimax-m3", "none thinking"],
    ["acme", compatible, "qwen3", ""],
    ["acme", compatible, "kimi-k2", ""],
    ["acme", compatible, "deepseek-v3.1", ""],
    ["acme", compatible, "glm-4.6", ""],
    ["acme", compatible, "deepseek-v4", "low medium high max"],
    ["groq", "@ai-sdk/groq", "gpt-oss", "none low medium high"],
    ["mistral", "@ai-sdk/mistral", "mistral-medium-2604", "high"],
    ["cohere", "@ai-sdk/cohere", "command-a", ""],
    ["acme", "constructor", "model", ""],
  ] satisfies ReadonlyArray<readonly [string, string, string, string, Changes?]>)
    it(`${id} through ${npm} at ${provider}: ${expected || "none"}`, () => {
      // Joining the keys checks their order too, since an object keeps string keys such as these
      // as they were added. The options behind the names aren't compared here.
      assert.strictEqual(Object.keys(variants(modelOf(provider, npm, id, changes))).join(" "), expected)
    })
})

describe("budgets for reasoning stay within what the model can answer", () => {
  // The cast holds because this Claude takes the branch of `anthropic` that yields budgets, not
  // efforts.
  const budgetsOf = (output: number, context = 200_000) =>
    Object.values(variants(modelOf("anthropic", anthropic, "claude-sonnet-4-5", { limit: { context, output } }))).map(
      ({ thinking }) => (thinking as { readonly budgetTokens: number }).budgetTokens,
    )
  // Each expected budget stays below the output: with 8192 tokens the larger one is 8191, which
  // leaves room for an answer. With a single token no positive budget fits below it, so there are
  // no levels.
  for (const [output, expected] of [
    [64_000, [16_000, 31_999]],
    [8192, [4095, 8191]],
    [1, []],
  ] as const)
    it(`of ${output} tokens`, () => assert.deepStrictEqual(budgetsOf(output), expected as never))

  // A limit of 0 stands for an unknown one. Taken literally, it would leave budgets of zero or
  // less.
  it("also where nobody knows how much that is", () => {
    for (const budget of [...budgetsOf(0), ...budgetsOf(0, 0), ...budgetsOf(0, 8000)]) assert.isAbove(budget, 0)
  })
})

describe("what the catalogue declares counts more", () => {
  // A `null` among the values declares that reasoning can be turned off, and comes out as the
  // level `none`.
  const effort = (...values: ReadonlyArray<string | null>): ReasoningOption => ({ type: "effort", values })
  const [toggle, budget]: ReadonlyArray<ReasoningOption> = [{ type: "toggle" }, { type: "budget_tokens" }]
  const alibaba = "@ai-sdk/alibaba"
  // `undefined` leaves the question open, whereas `{}` settles that the model has no levels.
  const fromGenerated = undefined
  for (const [name, npm, declared, expected] of [
    ["nothing", openai, undefined, fromGenerated],
    ["that there are none", openai, [], {}],
    [
      "levels",
      compatible,
      [effort(null, "low"), budget!],
      { none: { reasoningEffort: "none" }, low: { reasoningEffort: "low" } },
    ],
    ["levels that the package can't say", "@ai-sdk/cohere", [effort("low")], {}],
    ["levels of a Claude that has none", bedrock, [effort("low")], {}],
    ["a switch", alibaba, [toggle!], { none: { enableThinking: false }, high: { enableThinking: true } }],
    ["a switch that the package lacks", openai, [toggle!], fromGenerated],
    [
      "a switch and a budget",
      alibaba,
      [toggle!, { type: "budget_tokens", min: 6000 }],
      {
        none: { enableThinking: false },
        high: { enableThinking: true, thinkingBudget: 6000 },
        max: { enableThinking: true, thinkingBudget: 8191 },
      },
    ],
    ["a budget that the package can't say", openai, [budget!], fromGenerated],
  ] satisfies ReadonlyArray<readonly [string, string, ReadonlyArray<ReasoningOption> | undefined, object | undefined]>)
    it(name, () => {
      // The output of 8192 explains the budget of 8191 for `max`, and the declared minimum of 6000
      // is what `high` gets. The id names an older Claude, which matters only to the case with
      // Bedrock.
      const model = modelOf("acme", npm, "anthropic.claude-3", { limit: { context: 100_000, output: 8192 } })
      // Without a declaration the key is absent altogether, which differs from an empty list.
      const found = reasoningVariants(declared ? { reasoning_options: declared } : {}, model)
      assert.deepStrictEqual(found, expected as never)
      // `deepStrictEqual` ignores the order of keys, so that needs a check of its own.
      assert.deepStrictEqual(Object.keys(found ?? {}), Object.keys(expected ?? {}))
    })
})
