/** How a level of reasoning, or a budget for it, is said to each client package. */
import type * as ProviderV1 from "../ProviderV1.ts"
import { anthropicOmitsThinking, type Efforts, googleThinkingBudgetMax } from "./efforts.ts"
import { outputLimitOf } from "./outputLimit.ts"

export type CallOptions = Readonly<Record<string, unknown>>

/** Sets of options by name, the first for the small model. */
export type Variants = Readonly<Record<string, CallOptions>>

/** Has the provider return its reasoning in encrypted form, so that it needn't be stored there. */
export const INCLUDE_ENCRYPTED_REASONING: ReadonlyArray<string> = ["reasoning.encrypted_content"]

export type Shape = (effort: string) => CallOptions

export const plainEffort: Shape = (effort) => ({ reasoningEffort: effort })

export const openaiEffort: Shape = (effort) => ({
  reasoningEffort: effort,
  reasoningSummary: "auto",
  include: INCLUDE_ENCRYPTED_REASONING,
})

export const openrouterEffort: Shape = (effort) => ({ reasoning: { effort } })

export const googleLevel: Shape = (effort) => ({ thinkingConfig: { includeThoughts: true, thinkingLevel: effort } })

export const bedrockEffort: Shape = (effort) => ({ reasoningConfig: { type: "enabled", maxReasoningEffort: effort } })

export const sapEffort: Shape = (effort) => ({ reasoning_effort: effort })

const summary = (apiId: string) => (anthropicOmitsThinking(apiId) ? { display: "summarized" } : {})

export const adaptiveThinking = (apiId: string) => ({ type: "adaptive", ...summary(apiId) })

export const summarizedThinking = { type: "adaptive", display: "summarized" }

export const anthropicAdaptive =
  (apiId: string): Shape =>
  (effort) => ({ thinking: adaptiveThinking(apiId), effort })

export const kimiAdaptive: Shape = (effort) => ({ thinking: summarizedThinking, effort })

export const bedrockAdaptive =
  (apiId: string): Shape =>
  (effort) => ({ reasoningConfig: { type: "adaptive", maxReasoningEffort: effort, ...summary(apiId) } })

export const anthropicBudget = (budgetTokens: number): CallOptions => ({ thinking: { type: "enabled", budgetTokens } })

export const bedrockBudget = (budgetTokens: number): CallOptions => ({
  reasoningConfig: { type: "enabled", budgetTokens },
})

export const googleBudget = (thinkingBudget: number): CallOptions => ({
  thinkingConfig: { includeThoughts: true, thinkingBudget },
})

export const HIGH_BUDGET = 16_000
export const MAX_BUDGET = 31_999

/** Half of what the model may answer at most. */
export const halfBudgetOf = (model: Pick<ProviderV1.Model, "limit">): number =>
  Math.min(HIGH_BUDGET, Math.floor(outputLimitOf(model) / 2 - 1))

/** Claude Opus 4.5 wants both. */
export const anthropicOpus45Effort = (model: ProviderV1.Model, effort: string): CallOptions => ({
  ...anthropicBudget(halfBudgetOf(model)),
  effort,
})

export const eachAs = (efforts: Efforts, shape: Shape): Variants =>
  Object.fromEntries(efforts.map((effort) => [effort, shape(effort)]))

/** An answer with no room for thoughts has no such variant. */
const budgetPair = (shape: (budget: number) => CallOptions, high: number, max: number): Variants => ({
  ...(high > 0 && { high: shape(high) }),
  ...(max > 0 && { max: shape(max) }),
})

export const fixedBudgets = (shape: (budget: number) => CallOptions): Variants =>
  budgetPair(shape, HIGH_BUDGET, MAX_BUDGET)

export const budgetsWithinOutput = (model: ProviderV1.Model): Variants =>
  budgetPair(anthropicBudget, halfBudgetOf(model), Math.min(MAX_BUDGET, outputLimitOf(model) - 1))

export const googleBudgets = (apiId: string): Variants =>
  budgetPair(googleBudget, HIGH_BUDGET, googleThinkingBudgetMax(apiId.toLowerCase()))
