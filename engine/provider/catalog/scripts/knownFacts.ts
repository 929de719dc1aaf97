/**
 * What is known of models beyond what their client packages tell: limits in tokens and prices per million. What nobody has
 * published in a form that we could check isn't here, and so unknown to the engine.
 */
import type { Model, Prices } from "../CataluxDocument.ts"

type Facts = Pick<Model, "limit" | "cost">

const limits = (context: number, output: number) => ({ limit: { context, output } })

const cost = (input: number, output: number, cache: Partial<Prices> = {}) => ({ cost: { input, output, ...cache } })

/** Reading what was cached costs a tenth, writing it a quarter more. */
const claude = (context: number, output: number, input: number): Facts => ({
  ...limits(context, output),
  ...cost(input, input * 5, { cache_read: round(input / 10), cache_write: round(input * 1.25) }),
})

const round = (price: number) => Number(price.toFixed(4))

const gpt = (context: number, output: number, prices: readonly [number, number, number?]): Facts => ({
  ...limits(context, output),
  ...cost(prices[0], prices[1], prices[2] === undefined ? {} : { cache_read: prices[2] }),
})

const gemini = (input: number, output: number, above200k?: readonly [number, number]): Facts => ({
  ...limits(1_048_576, 65_536),
  cost: {
    input,
    output,
    ...(above200k && { context_over_200k: { input: above200k[0], output: above200k[1] } }),
  },
})

/** The first name with which the model's begins. */
const facts: ReadonlyArray<readonly [string, Facts]> = [
  ["claude-3-haiku", claude(200_000, 4096, 0.25)],
  ["claude-haiku-4-5", claude(200_000, 64_000, 1)],
  ["claude-opus-4-5", claude(200_000, 64_000, 5)],
  ["claude-opus-4-6", claude(200_000, 128_000, 5)],
  ["claude-opus-4-0", claude(200_000, 32_000, 15)],
  ["claude-opus-4-1", claude(200_000, 32_000, 15)],
  ["claude-opus-4-2", claude(200_000, 32_000, 15)],
  ["claude-sonnet-4-0", claude(200_000, 64_000, 3)],
  ["claude-sonnet-4-2", claude(200_000, 64_000, 3)],
  ["claude-sonnet-4-5", claude(200_000, 64_000, 3)],
  ["claude-sonnet-4-6", claude(200_000, 128_000, 3)],
  ["gpt-4-1-mini", gpt(1_047_576, 32_768, [0.4, 1.6, 0.1])],
  ["gpt-4-1-nano", gpt(1_047_576, 32_768, [0.1, 0.4, 0.025])],
  ["gpt-4-1", gpt(1_047_576, 32_768, [2, 8, 0.5])],
  ["gpt-4o-2024-05-13", gpt(128_000, 4096, [5, 15])],
  ["gpt-4o-mini", gpt(128_000, 16_384, [0.15, 0.6, 0.075])],
  ["gpt-4o", gpt(128_000, 16_384, [2.5, 10, 1.25])],
  ["gpt-5-mini", gpt(400_000, 128_000, [0.25, 2, 0.025])],
  ["gpt-5-nano", gpt(400_000, 128_000, [0.05, 0.4, 0.005])],
  ["gpt-5-codex", gpt(400_000, 128_000, [1.25, 10, 0.125])],
  ["gpt-5-2025", gpt(400_000, 128_000, [1.25, 10, 0.125])],
  ["gpt-5-1-codex-mini", gpt(400_000, 128_000, [0.25, 2, 0.025])],
  ["gpt-5-1", gpt(400_000, 128_000, [1.25, 10, 0.125])],
  ["gpt-5-2-pro", gpt(400_000, 128_000, [21, 168])],
  ["gpt-5-2", gpt(400_000, 128_000, [1.75, 14, 0.175])],
  ["o1", gpt(200_000, 100_000, [15, 60, 7.5])],
  ["o3-mini", gpt(200_000, 100_000, [1.1, 4.4, 0.55])],
  ["o3", gpt(200_000, 100_000, [2, 8, 0.5])],
  ["o4-mini", gpt(200_000, 100_000, [1.1, 4.4, 0.275])],
  ["gemini-2-5-pro", gemini(1.25, 10, [2.5, 15])],
  ["gemini-3-pro-preview", gemini(2, 12, [4, 18])],
]

const exactly: Readonly<Record<string, Facts>> = {
  "gpt-5": gpt(400_000, 128_000, [1.25, 10, 0.125]),
  "gemini-2-5-flash": gemini(0.3, 2.5),
  "claude-opus-4": claude(200_000, 32_000, 15),
  "claude-sonnet-4": claude(200_000, 64_000, 3),
}

/** All Claude models since then answer at length. */
const longAnswers = /^claude-(?:opus-4-[78]|(?:opus|sonnet|haiku|fable)-5)/

/** `name` has dashes in place of dots. A context of 0 is an unknown one. */
export const knownFacts = (name: string): Facts => {
  if (Object.hasOwn(exactly, name)) return exactly[name]!
  if (longAnswers.test(name)) return limits(0, 128_000)
  return facts.find(([beginning]) => name.startsWith(beginning))?.[1] ?? {}
}
