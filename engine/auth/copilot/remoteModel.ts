/** A model as Copilot lists it, and what the engine makes of it. */
import { Schema } from "effect"
import * as ModelV2 from "../../provider/ModelV2.ts"
import type * as ProviderV1 from "../../provider/ProviderV1.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"

const { Boolean, Finite, String, Struct, optional } = Schema

const number = optional(Finite)
const flag = optional(Boolean)
const texts = optional(Schema.Array(String))

const TokenPrices = Struct({
  batch_size: Finite,
  default: Struct({ cache_price: number, input_price: number, output_price: number }),
})

export const RemoteModel = Struct({
  id: String,
  name: String,
  version: String,
  model_picker_enabled: Boolean,
  supported_endpoints: texts,
  policy: optional(Struct({ state: optional(String) })),
  billing: optional(Struct({ token_prices: optional(TokenPrices) })),
  capabilities: Struct({
    family: String,
    limits: Struct({
      max_context_window_tokens: number,
      max_output_tokens: number,
      max_prompt_tokens: number,
      vision: optional(Struct({ supported_media_types: texts })),
    }),
    supports: Struct({
      adaptive_thinking: flag,
      max_thinking_budget: number,
      min_thinking_budget: number,
      reasoning_effort: texts,
      tool_calls: flag,
      vision: flag,
    }),
  }),
})
export type RemoteModel = typeof RemoteModel.Type

export const copilotPackage = "@ai-sdk/github-copilot"
export const anthropicPackage = "@ai-sdk/anthropic"

export const usable = ({ policy, capabilities: { limits, supports } }: RemoteModel): boolean =>
  policy?.state !== "disabled" &&
  ![limits.max_output_tokens, limits.max_prompt_tokens, supports.tool_calls].includes(undefined)

const endpoints = [
  ["/v1/messages", "messages"],
  ["/responses", "responses"],
  ["/chat/completions", "chat"],
] as const

const endpointOf = ({ supported_endpoints: paths }: RemoteModel) =>
  endpoints.find(([path]) => paths?.includes(path))?.[1]

/** Copilot counts in hundredths of a cent for each batch of tokens. */
const costOf = ({ billing }: RemoteModel): ProviderV1.Cost => {
  const prices = billing?.token_prices
  const perMillion = (price = 0) => (prices && prices.batch_size > 0 ? (price * 10_000) / prices.batch_size : 0)
  const { input_price, output_price, cache_price } = prices?.default ?? {}
  return {
    input: perMillion(input_price),
    output: perMillion(output_price),
    cache: { read: perMillion(cache_price), write: 0 },
  }
}

type Variants = NonNullable<ProviderV1.Model["variants"]>

const variantsOf = ({ id, capabilities: { supports } }: RemoteModel, isMessages: boolean): Variants => {
  const { reasoning_effort: efforts = [], adaptive_thinking, max_thinking_budget: most } = supports
  const each = (options: (effort: string) => Variants[string]): Variants =>
    Object.fromEntries(efforts.map((effort) => [effort, options(effort)]))
  if (efforts.length > 0 && !isMessages)
    return each((reasoningEffort) => ({
      reasoningEffort,
      reasoningSummary: "auto",
      include: ["reasoning.encrypted_content"],
    }))
  if (efforts.length > 0 && adaptive_thinking) {
    const thinking = { type: "adaptive", ...(id.includes("opus-4.7") && { display: "summarized" }) }
    return each((effort) => ({ thinking, effort }))
  }
  const withBudget = (budgetTokens: number) => ({ thinking: { type: "enabled", budgetTokens } })
  return most ? { max: withBudget(most - 1), high: withBudget(Math.floor(most / 2)) } : {}
}

const textOnly = { text: true, audio: false, image: false, video: false, pdf: false }

const capabilitiesOf = (
  { capabilities: { limits, supports } }: RemoteModel,
  known?: ProviderV1.Capabilities,
): ProviderV1.Capabilities => {
  const { adaptive_thinking, reasoning_effort, max_thinking_budget, min_thinking_budget } = supports
  const hasBudget = (max_thinking_budget ?? min_thinking_budget) !== undefined
  const thinks = adaptive_thinking === true || (reasoning_effort ?? []).length > 0 || hasBudget
  const image = supports.vision || limits.vision?.supported_media_types?.some((type) => type.startsWith("image/"))
  return {
    temperature: known?.temperature ?? true,
    reasoning: known?.reasoning ?? thinks,
    attachment: known?.attachment ?? true,
    toolcall: supports.tool_calls ?? false,
    input: { ...textOnly, image: image ?? false },
    output: textOnly,
    interleaved: false,
  }
}

/** `known` is the catalogue's record of the model. */
export const build = (key: string, remote: RemoteModel, url: string, known?: ProviderV1.Model): ProviderV1.Model => {
  const { id, name, version, capabilities } = remote
  const { limits, family } = capabilities
  const endpoint = endpointOf(remote)
  const isMessages = endpoint === "messages"
  const variants = variantsOf(remote, isMessages)
  const prompt = limits.max_prompt_tokens ?? 0
  return {
    id: ModelV2.ID.make(key),
    providerID: ProviderV2.ID.make("github-copilot"),
    api: {
      id,
      url: isMessages ? `${url}/v1` : url,
      npm: isMessages ? anthropicPackage : copilotPackage,
      ...(endpoint && { endpoint }),
    },
    name: known?.name ?? name,
    family: known?.family ?? family,
    status: "active",
    limit: {
      context: limits.max_context_window_tokens ?? prompt,
      input: prompt,
      output: limits.max_output_tokens ?? 0,
    },
    capabilities: capabilitiesOf(remote, known?.capabilities),
    cost: costOf(remote),
    options: known?.options ?? {},
    headers: known?.headers ?? {},
    release_date: known?.release_date ?? (version.startsWith(`${id}-`) ? version.slice(id.length + 1) : version),
    ...(Object.keys(variants).length > 0 && { variants }),
  }
}
