/** What a step of a model used, in tokens and in money. */
import { BigDecimal, Predicate } from "effect"
import type * as ProviderV1 from "../provider/ProviderV1.ts"
import type { Tokens } from "./record/Tokens.ts"

export interface UsageInput {
  readonly model: { readonly cost?: ProviderV1.Cost | undefined }
  /** As the model reports it: the input includes what came from the cache, the output includes the reasoning. */
  readonly usage: {
    readonly inputTokens?: number | undefined
    readonly outputTokens?: number | undefined
    readonly reasoningTokens?: number | undefined
    readonly cacheReadInputTokens?: number | undefined
    readonly cacheWriteInputTokens?: number | undefined
    readonly totalTokens?: number | undefined
  }
  /** What each provider adds in words of its own. */
  readonly metadata?: Readonly<Record<string, unknown>> | undefined
}

export interface Usage {
  readonly cost: number
  readonly tokens: Tokens
}

/** Reports may be missing or nonsense. */
const safe = (count: unknown): number => (Number.isFinite(count) ? Math.max(count as number, 0) : 0)

const at = (value: unknown, ...path: ReadonlyArray<string>): unknown =>
  path.reduce((found, key) => (Predicate.isObject(found) ? (found as Record<string, unknown>)[key] : undefined), value)

/** Where providers say how much went into the cache. */
const cacheWrites = [
  ["anthropic", "cacheCreationInputTokens"],
  ["vertex", "cacheCreationInputTokens"],
  ["bedrock", "usage", "cacheWriteInputTokens"],
  ["venice", "usage", "cacheCreationInputTokens"],
]

const cacheWriteOf = ({ usage, metadata }: UsageInput) => {
  const reported = [usage.cacheWriteInputTokens, ...cacheWrites.map((path) => at(metadata, ...path))]
  return safe(Number(reported.find(Predicate.isNotNullish) ?? 0))
}

type Prices = Pick<ProviderV1.Cost, "input" | "output" | "cache">

/** Long contexts can cost more. */
const pricesFor = (cost: ProviderV1.Cost, context: number): Prices => {
  const [tier] = (cost.tiers ?? [])
    .filter(({ tier }) => tier.type === "context" && tier.size < context)
    .toSorted((one, other) => other.tier.size - one.tier.size)
  return tier ?? (context > 200_000 ? cost.experimentalOver200K : undefined) ?? cost
}

const product = (count: number, factor: number) =>
  BigDecimal.multiply(BigDecimal.fromNumberUnsafe(count), BigDecimal.fromNumberUnsafe(factor))

/** In decimal numbers, so that sums of money come out as on paper. */
const costOf = ({ input, output, reasoning, cache }: Tokens, prices: Prices | undefined) => {
  const items = [
    [input, prices?.input],
    [output, prices?.output],
    [cache.read, prices?.cache.read],
    [cache.write, prices?.cache.write],
    [reasoning, prices?.output],
  ] as const
  const perMillion = BigDecimal.sumAll(items.map(([count, price = 0]) => product(count, price)))
  return safe(BigDecimal.toNumberUnsafe(BigDecimal.multiply(perMillion, BigDecimal.make(1n, 6))))
}

export const getUsage = (input: UsageInput): Usage => {
  const { usage, metadata, model } = input
  const context = safe(usage.inputTokens)
  const reasoning = safe(usage.reasoningTokens)
  const cache = { read: safe(usage.cacheReadInputTokens), write: cacheWriteOf(input) }
  const tokens: Tokens = {
    ...(Number.isFinite(usage.totalTokens) && { total: usage.totalTokens }),
    input: safe(context - cache.read - cache.write),
    output: safe(safe(usage.outputTokens) - reasoning),
    reasoning,
    cache,
  }
  const billed = at(metadata, "copilot", "totalNanoAiu")
  if (Number.isFinite(billed) && (billed as number) >= 0)
    return { cost: BigDecimal.toNumberUnsafe(product(billed as number, 1e-11)), tokens }
  return { cost: costOf(tokens, model.cost && pricesFor(model.cost, context)), tokens }
}
