/*
 * Checks how reported token counts are split into kinds and what they cost. The first two tests
 * look at the split, with sound numbers and with nonsense. The others look at the price: by the
 * length of the context, or as billed by the provider.
 */
import { assert, describe, it } from "vitest"
import type { Cost } from "../provider/ProviderV1.ts"
import { getUsage } from "./getUsage.ts"

/**
 * Prices are for a million tokens.
 */
const cost = { input: 3, output: 15, cache: { read: 0.3, write: 3.75 } }
/**
 * Only input costs anything, so the cost reveals which price was chosen.
 */
const flat = (input: number) => ({ input, output: 0, cache: { read: 0, write: 0 } })
const tier = (size: number, input: number) => ({ ...flat(input), tier: { type: "context" as const, size } })

describe("what a step used", () => {
  it("is counted once in each kind of token, and adds up as on paper", () => {
    const usage = { inputTokens: 10_000, outputTokens: 3_000, reasoningTokens: 500, cacheReadInputTokens: 2_000 }
    const metadata = { anthropic: { cacheCreationInputTokens: "1000" }, venice: { usage: {} } }
    // Input is 10,000 - 2,000 - 1,000 = 7,000, output 3,000 - 500 = 2,500. The cost is (21,000 +
    // 37,500 + 7,500 + 600 + 3,750) / 1,000,000 = 0.07035, with reasoning at the output price.
    assert.deepStrictEqual(getUsage({ model: { cost }, usage: { ...usage, totalTokens: 13_000 }, metadata }), {
      cost: 0.07035,
      tokens: { total: 13_000, input: 7_000, output: 2_500, reasoning: 500, cache: { read: 2_000, write: 1_000 } },
    })
  })

  it("is never less than nothing, whatever the provider reports", () => {
    const usage = { inputTokens: 5, outputTokens: Number.NaN, reasoningTokens: 3, cacheReadInputTokens: 9 }
    const { tokens } = getUsage({ model: {}, usage })
    // 5 - 9 and 0 - 3 both stop at 0, and NaN counts as 0.
    assert.deepStrictEqual(tokens, { input: 0, output: 0, reasoning: 3, cache: { read: 9, write: 0 } })
  })

  // At 300,000 tokens the price is 3, not 9: a matching tier goes before `experimentalOver200K`.
  const tiers = { ...flat(1), tiers: [tier(100, 2), tier(200, 3)], experimentalOver200K: flat(9) }
  const over200K = { ...flat(1), experimentalOver200K: flat(9) }
  it.each<[string, Cost, tokens: number, price: number]>([
    ["up to the first tier", tiers, 100, 1],
    ["above one tier", tiers, 101, 2],
    ["above several", tiers, 300_000, 3],
    ["up to 200,000 tokens", over200K, 200_000, 1],
    ["above them", over200K, 200_001, 9],
  ])("is priced by the length of the context: %s", (_, cost, inputTokens, price) => {
    const used = getUsage({ model: { cost }, usage: { inputTokens } })
    assert.closeTo(used.cost, (price * inputTokens) / 1e6, 1e-12)
  })

  it("costs what the provider billed, if it says so", () => {
    // 123,456,789 × 1e-11 is the cost. The model's own prices would give 0.000015.
    const metadata = { copilot: { totalNanoAiu: 123_456_789 } }
    assert.strictEqual(getUsage({ model: { cost }, usage: { inputTokens: 5 }, metadata }).cost, 0.00123456789)
  })
})
