/** The levels of reasoning that the catalogue declares for a model. */
import type { Model as CatalogueModel } from "../catalog/CataluxDocument.ts"
import { own } from "../own.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import { anthropicAdaptiveEfforts, anthropicOpus45 } from "./efforts.ts"
import { isKimiFamily } from "./isKimiFamily.ts"
import { OUTPUT_TOKEN_MAX, outputLimitOf } from "./outputLimit.ts"
import * as Shape from "./variantShapes.ts"
import type { CallOptions, Variants } from "./variantShapes.ts"

type Model = ProviderV1.Model

/** Nothing where the client package has no such control. */
type Control<A> = (model: Model, value: A) => CallOptions | undefined

const anthropicEffort: Control<string> = (model, effort) => {
  const { id } = model.api
  if (anthropicOpus45(id)) return Shape.anthropicOpus45Effort(model, effort)
  if (isKimiFamily(model)) return Shape.kimiAdaptive(effort)
  return anthropicAdaptiveEfforts(id) && Shape.anthropicAdaptive(id)(effort)
}

const anthropicPackageEffort: Control<string> = (model, effort) => anthropicEffort(model, effort) ?? { effort }

const bedrockEffort: Control<string> = (model, effort) => {
  const { id } = model.api
  if (anthropicAdaptiveEfforts(id)) return Shape.bedrockAdaptive(id)(effort)
  if (anthropicOpus45(id))
    return {
      reasoningConfig: { type: "enabled", budgetTokens: Shape.halfBudgetOf(model), maxReasoningEffort: effort },
    }
  return id.includes("anthropic") ? undefined : Shape.bedrockEffort(effort)
}

const gatewayEffort: Control<string> = ({ id }, effort) => {
  if (id.includes("anthropic")) return Shape.kimiAdaptive(effort)
  return id.includes("google") ? Shape.googleLevel(effort) : Shape.plainEffort(effort)
}

const copilotEffort: Control<string> = ({ id }, effort) => {
  if (id.includes("gemini")) return undefined
  return id.includes("claude") ? Shape.plainEffort(effort) : Shape.openaiEffort(effort)
}

const sapEffort: Control<string> = ({ id }, effort) => ({
  modelParams: id.includes("anthropic")
    ? { thinking: Shape.summarizedThinking, output_config: { effort } }
    : Shape.sapEffort(effort),
})

const as =
  <A>(shape: (value: A) => CallOptions): Control<A> =>
  (_, value) =>
    shape(value)

const efforts: Readonly<Record<string, Control<string>>> = {
  "@openrouter/ai-sdk-provider": as(Shape.openrouterEffort),
  "@ai-sdk/anthropic": anthropicPackageEffort,
  "@ai-sdk/google-vertex/anthropic": anthropicPackageEffort,
  "@ai-sdk/google": as(Shape.googleLevel),
  "@ai-sdk/google-vertex": as(Shape.googleLevel),
  "@ai-sdk/amazon-bedrock": bedrockEffort,
  "@ai-sdk/gateway": gatewayEffort,
  "@ai-sdk/github-copilot": copilotEffort,
  "@ai-sdk/openai": as(Shape.openaiEffort),
  "@ai-sdk/amazon-bedrock/mantle": as(Shape.openaiEffort),
  "@ai-sdk/azure": as(Shape.openaiEffort),
  "@quendral/sap-ai-provider-v2": sapEffort,
  "@ai-sdk/openai-compatible": as(Shape.plainEffort),
  "@ai-sdk/xai": as(Shape.plainEffort),
  "@ai-sdk/mistral": as(Shape.plainEffort),
  "@ai-sdk/groq": as(Shape.plainEffort),
  "@ai-sdk/cerebras": as(Shape.plainEffort),
  "@ai-sdk/deepinfra": as(Shape.plainEffort),
  "@ai-sdk/togetherai": as(Shape.plainEffort),
  "venice-ai-sdk-provider": as(Shape.plainEffort),
  "ai-gateway-provider": as(Shape.plainEffort),
}

const gatewayBudget: Control<number> = ({ id }, budget) => {
  if (id.includes("anthropic")) return Shape.anthropicBudget(budget)
  return id.includes("google") ? Shape.googleBudget(budget) : undefined
}

const sapBudget: Control<number> = ({ id }, budget) => {
  if (id.includes("anthropic")) return { modelParams: { thinking: { type: "enabled", budget_tokens: budget } } }
  return id.includes("gemini") ? { modelParams: Shape.googleBudget(budget) } : undefined
}

const budgets: Readonly<Record<string, Control<number>>> = {
  "@openrouter/ai-sdk-provider": (_, budget) => ({ reasoning: { max_tokens: budget } }),
  "@ai-sdk/anthropic": as(Shape.anthropicBudget),
  "@ai-sdk/google-vertex/anthropic": as(Shape.anthropicBudget),
  "@ai-sdk/google": as(Shape.googleBudget),
  "@ai-sdk/google-vertex": as(Shape.googleBudget),
  "@ai-sdk/amazon-bedrock": as(Shape.bedrockBudget),
  "@ai-sdk/gateway": gatewayBudget,
  "@ai-sdk/cohere": (_, budget) => ({ thinking: { type: "enabled", tokenBudget: budget } }),
  "@ai-sdk/alibaba": (_, budget) => ({ enableThinking: true, thinkingBudget: budget }),
  "@quendral/sap-ai-provider-v2": sapBudget,
}

const toggles: Readonly<Record<string, Variants>> = {
  "@ai-sdk/alibaba": { none: { enableThinking: false }, high: { enableThinking: true } },
  "@ai-sdk/cohere": { none: { thinking: { type: "disabled" } }, high: { thinking: { type: "enabled" } } },
}

const control = <A>(table: Readonly<Record<string, A>>, { api }: Model): A | undefined => own(table, api.npm)

const present = (entries: ReadonlyArray<readonly [string, CallOptions | undefined]>): Variants =>
  Object.fromEntries(entries.filter((entry): entry is [string, CallOptions] => entry[1] !== undefined))

const effortVariants = (model: Model, values: ReadonlyArray<unknown>): Variants => {
  const names = values.map((value) => (value === null ? "none" : value)).filter((name) => typeof name === "string")
  return present(names.map((name) => [name, control(efforts, model)?.(model, name)]))
}

const budgetVariants = (model: Model, min = 0, declaredMax = Infinity): Variants => {
  const max = Math.min(declaredMax, outputLimitOf(model) - 1, OUTPUT_TOKEN_MAX - 1)
  if (max <= 0) return {}
  const high = Math.min(max, Math.max(min, Math.floor((max + 1) / 2)))
  const options = (budget: number) => control(budgets, model)?.(model, budget)
  return present([
    ["high", options(high)],
    ["max", options(max)],
  ])
}

const nonEmptyVariants = (variants: Variants) => (Object.keys(variants).length > 0 ? variants : undefined)

/** Nothing when the catalogue says nothing that can be used, an empty record when it says that there are none. */
export const reasoningVariants = (
  { reasoning_options: declared }: Pick<CatalogueModel, "reasoning_options">,
  model: Model,
): Variants | undefined => {
  if (!declared) return undefined
  if (declared.length === 0) return {}
  const effort = declared.find((option) => option.type === "effort")
  if (effort) return effortVariants(model, effort.values)
  const budget = declared.find((option) => option.type === "budget_tokens")
  const hasToggle = declared.some((option) => option.type === "toggle")
  return nonEmptyVariants({
    ...(hasToggle && control(toggles, model)),
    ...(budget && budgetVariants(model, budget.min, budget.max)),
  })
}
