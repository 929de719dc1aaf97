/** The levels of reasoning that a model has by its family and its client package, where the catalogue doesn't say. */
import { own } from "../own.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import {
  anthropicAdaptiveEfforts,
  anthropicOpus45,
  type Efforts,
  googleThinkingLevelEfforts,
  OPENAI_EFFORTS,
  openaiCompatibleReasoningEfforts,
  openaiReasoningEfforts,
  WIDELY_SUPPORTED_EFFORTS,
} from "./efforts.ts"
import { isKimiFamily } from "./isKimiFamily.ts"
import * as Shape from "./variantShapes.ts"
import type { Variants } from "./variantShapes.ts"

type Model = ProviderV1.Model
/**
 * The result maps the name of a level to the options that a call needs for it. The order of its
 * keys is the order of the levels, so spreads and lists below have to keep it.
 */
type Generate = (model: Model) => Variants

/**
 * One shared object for every model without levels, so nobody may add to a result in place.
 */
const none: Variants = {}

const isAnthropicPackage = ({ api }: Model) =>
  api.npm === "@ai-sdk/anthropic" || api.npm === "@ai-sdk/google-vertex/anthropic"

/**
 * Matches anywhere in the provider's id, so longer ids that contain one of these names count too.
 */
const isZhipu = ({ providerID }: Model) => /zai|zhipuai/.test(providerID)

/**
 * Accepts `glm-5.2`, `glm-5-2` and `glm-5p2`. Either name is enough, as the id here and the id at
 * the provider may be spelt differently.
 */
const isGlm52 = ({ id, api }: Model) => [id, api.id].some((name) => /glm-5(?:[.-]|p)2/.test(name.toLowerCase()))

/**
 * The two hosts named here take the switch as an argument of the chat template, others as a
 * `thinking` object. At `nvidia` the level `thinking` becomes `{ chat_template_kwargs: {
 * thinking_mode: "enabled" } }`, elsewhere `{ thinking: { type: "adaptive" } }`.
 */
const minimaxM3: Generate = ({ providerID }) => {
  const hosted = providerID === "nvidia" || providerID === "lilac"
  const thinking = (kind: string) =>
    hosted ? { chat_template_kwargs: { thinking_mode: kind } } : { thinking: { type: kind } }
  return { none: thinking("disabled"), thinking: thinking(hosted ? "enabled" : "adaptive") }
}

/** `clear_thinking` comes with every call and makes no sense in one without thoughts. */
const zhipuWithoutThinking = { thinking: { type: "disabled", clear_thinking: undefined }, reasoningEffort: "none" }

/**
 * Packages that are not listed here fall through to the later rules of `byFamily`. At `zai`, the
 * compatible package gives `none high max`; at other providers the spread of `false` adds nothing
 * and `none` is missing.
 */
const glm52: Readonly<Record<string, Generate>> = {
  "@openrouter/ai-sdk-provider": () => Shape.eachAs(["high", "xhigh"], Shape.openrouterEffort),
  "@ai-sdk/openai-compatible": (model) => ({
    ...(isZhipu(model) && { none: zhipuWithoutThinking }),
    ...Shape.eachAs(["high", "max"], Shape.plainEffort),
  }),
  "@ai-sdk/anthropic": () => Shape.eachAs(["high", "max"], (effort) => ({ effort })),
}

/**
 * Tested against the lowercased id, and only after the exceptions for MiniMax M3, GLM 5.2 and
 * Kimi, which it would otherwise catch in part. `deepseek-v3.1` matches through its beginning,
 * while `deepseek-v4` doesn't and keeps its levels.
 */
const withoutLevels = /deepseek-(?:chat|reasoner|r1|v3)|minimax|kimi|k2p|qwen|big-pickle/

/**
 * Ids with `2.5` are steered by a number of tokens, the others by a named level. `sapModels` uses
 * this too, but only for 2.5.
 */
export const googleThinkingVariants: Generate = ({ api }) =>
  api.id.toLowerCase().includes("2.5")
    ? Shape.googleBudgets(api.id)
    : Shape.eachAs(googleThinkingLevelEfforts(api.id), Shape.googleLevel)

const openrouter: Generate = ({ id, api }) => {
  // Either sign is enough, since an id may name a GPT without the vendor's prefix. The efforts
  // themselves are still looked up by the provider's id.
  const isOpenAI = api.id.startsWith("openai/") || id.toLowerCase().includes("gpt")
  const efforts = isOpenAI ? openaiCompatibleReasoningEfforts(api.id) : WIDELY_SUPPORTED_EFFORTS
  return Shape.eachAs(efforts, Shape.openrouterEffort)
}

const cloudflareGateway: Generate = ({ api, release_date }) => {
  // Here the prefix alone decides, and the release date helps to choose the efforts.
  const isOpenAI = api.id.startsWith("openai/")
  return Shape.eachAs(
    isOpenAI ? openaiReasoningEfforts(api.id, release_date) : WIDELY_SUPPORTED_EFFORTS,
    Shape.plainEffort,
  )
}

const gateway: Generate = ({ api }) => {
  if (api.id.includes("anthropic")) {
    // Without adaptive efforts the model takes budgets instead: `anthropic/claude-sonnet-4` ends
    // up with `high max`.
    const efforts = anthropicAdaptiveEfforts(api.id)
    return efforts ? Shape.eachAs(efforts, Shape.anthropicAdaptive(api.id)) : Shape.fixedBudgets(Shape.anthropicBudget)
  }
  // Outside 2.5 this offers two levels whatever the model, unlike `googleThinkingVariants`, which
  // asks for the efforts by id.
  if (api.id.includes("google"))
    return api.id.includes("2.5") ? Shape.googleBudgets(api.id) : Shape.eachAs(["low", "high"], Shape.googleLevel)
  return Shape.eachAs(openaiCompatibleReasoningEfforts(api.id), Shape.plainEffort)
}

const copilotEfforts = (id: string, releaseDate: string): Efforts => {
  // Dates in the form year-month-day sort as text in the order of time. `gpt-5-mini` of 2025-08-07
  // comes before the limit and gets no `xhigh`, while `gpt-5.2` gets it by name whatever its date.
  const reasonsLonger = /5\.1-codex-max|5\.2|5\.3/.test(id) || (id.includes("gpt-5") && releaseDate >= "2025-12-04")
  return reasonsLonger ? [...WIDELY_SUPPORTED_EFFORTS, "xhigh"] : WIDELY_SUPPORTED_EFFORTS
}

/**
 * Claude takes a plain effort here and GPT the options of OpenAI, so the check for Claude has to
 * precede the last line, which takes whatever is left.
 */
const copilot: Generate = ({ id, release_date }) => {
  if (id.includes("gemini")) return none
  if (id.includes("claude")) return Shape.eachAs(WIDELY_SUPPORTED_EFFORTS, Shape.plainEffort)
  return Shape.eachAs(copilotEfforts(id.toLowerCase(), release_date), Shape.openaiEffort)
}

const compatible: Generate = ({ api }) => {
  const id = api.id.toLowerCase()
  if (id.includes("north-mini-code")) return Shape.eachAs(["none", "high"], Shape.plainEffort)
  // `max` goes last, which gives `low medium high max` for `deepseek-v4`.
  const efforts = id.includes("deepseek-v4") ? [...WIDELY_SUPPORTED_EFFORTS, "max"] : WIDELY_SUPPORTED_EFFORTS
  return Shape.eachAs(efforts, Shape.plainEffort)
}

/**
 * Goes by the model's own id, where `openai` reads the id at the provider. `o1-mini` has to match
 * in full, so ids that merely begin with it keep their levels.
 */
const azure: Generate = ({ id, release_date }) => {
  const name = id.toLowerCase()
  return name === "o1-mini" ? none : Shape.eachAs(openaiReasoningEfforts(name, release_date), Shape.openaiEffort)
}

/**
 * Models of `meta` get the whole list of efforts, without regard to id or date.
 */
const openai: Generate = ({ providerID, api, release_date }) =>
  Shape.eachAs(
    providerID === "meta" ? OPENAI_EFFORTS : openaiReasoningEfforts(api.id, release_date),
    Shape.openaiEffort,
  )

/** Copilot offers less of Claude than Anthropic does. */
const effortsAtCopilot = (apiId: string, efforts: Efforts): Efforts =>
  apiId.includes("opus-4.7") ? ["medium"] : efforts.filter((effort) => effort !== "max" && effort !== "xhigh")

const anthropic: Generate = (model) => {
  const { providerID, api } = model
  const efforts = anthropicAdaptiveEfforts(api.id)
  // Adaptive efforts come first, then the efforts of Opus 4.5, and budgets are left for the rest.
  // Only these budgets take the model's output limit into account; `fixedBudgets` elsewhere gets
  // no model.
  if (efforts) {
    // At Copilot `claude-opus-4.7` keeps just `medium`, and other adaptive models lose `max` and
    // `xhigh`.
    const offered = providerID === "github-copilot" ? effortsAtCopilot(api.id, efforts) : efforts
    return Shape.eachAs(offered, Shape.anthropicAdaptive(api.id))
  }
  return anthropicOpus45(api.id)
    ? Shape.eachAs(WIDELY_SUPPORTED_EFFORTS, (effort) => Shape.anthropicOpus45Effort(model, effort))
    : Shape.budgetsWithinOutput(model)
}

const bedrock: Generate = ({ api }) => {
  const efforts = anthropicAdaptiveEfforts(api.id)
  if (efforts) return Shape.eachAs(efforts, Shape.bedrockAdaptive(api.id))
  // Reached only by a Claude without adaptive efforts. The line below would otherwise send it an
  // effort in place of a budget.
  if (api.id.includes("anthropic")) return Shape.fixedBudgets(Shape.bedrockBudget)
  return Shape.eachAs(WIDELY_SUPPORTED_EFFORTS, Shape.bedrockEffort)
}

/**
 * Reasoning is either on at `high` or not offered, and only for the models that the pattern names.
 */
const mistral: Generate = ({ api }) =>
  /mistral-small-(?:2603|latest)|mistral-medium-(?:3\.5|2604)/.test(api.id.toLowerCase())
    ? Shape.eachAs(["high"], Shape.plainEffort)
    : none

const sapAnthropic = (apiId: string): Variants => {
  const efforts = anthropicAdaptiveEfforts(apiId)
  if (efforts)
    return Shape.eachAs(efforts, (effort) => ({
      thinking: Shape.adaptiveThinking(apiId),
      output_config: { effort },
    }))
  return Shape.fixedBudgets((budget) => ({ thinking: { type: "enabled", budget_tokens: budget } }))
}

/**
 * The model's own id decides on the family, while the id at the provider settles the details for
 * Claude and Gemini. A Gemini other than 2.5 falls through to the common efforts.
 */
const sapModels: Generate = (model) => {
  const id = model.id.toLowerCase()
  if (id.includes("anthropic")) return sapAnthropic(model.api.id)
  if (id.includes("gemini") && id.includes("2.5")) return googleThinkingVariants(model)
  // The word boundary lets `o3` count at the start or after a hyphen or slash, but not an `o`
  // inside a longer word.
  const isOpenAI = id.includes("gpt") || /\bo[1-9]/.test(id)
  return Shape.eachAs(
    isOpenAI ? openaiReasoningEfforts(id, model.release_date) : WIDELY_SUPPORTED_EFFORTS,
    Shape.sapEffort,
  )
}

/**
 * Turns `{ high: options }` into `{ high: { modelParams: options } }` and keeps the names and
 * their order.
 */
const wrapInSapModelParams = (variants: Variants): Variants =>
  Object.fromEntries(Object.entries(variants).map(([name, modelParams]) => [name, { modelParams }]))

/**
 * Keys must equal the package's name exactly. `byFamily` looks them up through `own`, so that a
 * package called `constructor` finds no inherited function and gets no levels.
 */
const byPackage: Readonly<Record<string, Generate>> = {
  "@openrouter/ai-sdk-provider": openrouter,
  "ai-gateway-provider": cloudflareGateway,
  "@ai-sdk/gateway": gateway,
  "@ai-sdk/github-copilot": copilot,
  "@ai-sdk/cerebras": compatible,
  "@ai-sdk/togetherai": compatible,
  "@ai-sdk/xai": compatible,
  "@ai-sdk/deepinfra": compatible,
  "venice-ai-sdk-provider": compatible,
  "@ai-sdk/openai-compatible": compatible,
  "@ai-sdk/azure": azure,
  "@ai-sdk/openai": openai,
  "@ai-sdk/amazon-bedrock/mantle": openai,
  "@ai-sdk/anthropic": anthropic,
  "@ai-sdk/google-vertex/anthropic": anthropic,
  "@ai-sdk/amazon-bedrock": bedrock,
  "@ai-sdk/google-vertex": googleThinkingVariants,
  "@ai-sdk/google": googleThinkingVariants,
  "@ai-sdk/mistral": mistral,
  "@ai-sdk/groq": () => Shape.eachAs(["none", ...WIDELY_SUPPORTED_EFFORTS], Shape.plainEffort),
  "@quendral/sap-ai-provider-v2": (model) => wrapInSapModelParams(sapModels(model)),
}

/** What a family offers wherever it is served; nothing where that depends on the client package. */
const byFamily: Generate = (model) => {
  const { npm } = model.api
  const id = model.id.toLowerCase()
  const isOpenrouter = npm === "@openrouter/ai-sdk-provider"
  // This must precede `withoutLevels`, whose `minimax` would leave M3 without any. Through other
  // packages M3 does end up there.
  if (/minimax-m3/i.test(model.api.id) && /^@ai-sdk\/(?:anthropic|openai-compatible)$/.test(npm))
    return minimaxM3(model)
  const glm = isGlm52(model) ? own(glm52, npm) : undefined
  if (glm) return glm(model)
  // Kimi has levels only through Anthropic's packages; the next check takes them away from ids
  // with `kimi` in them elsewhere.
  if (isKimiFamily(model) && isAnthropicPackage(model))
    return Shape.eachAs(["low", "medium", "high", "xhigh", "max"], Shape.kimiAdaptive)
  if (withoutLevels.test(id) || (id.includes("glm") && !isGlm52(model))) return none
  // Stands before the lookup by package, which would add `medium`.
  if (id.includes("grok-3-mini"))
    return Shape.eachAs(["low", "high"], isOpenrouter ? Shape.openrouterEffort : Shape.plainEffort)
  // A package that nobody listed gives no levels rather than an error.
  return own(byPackage, npm)?.(model) ?? none
}

/**
 * A model that can't reason gets no levels, even if its id or package matches a rule.
 */
export const variants: Generate = (model) => (model.capabilities.reasoning ? byFamily(model) : none)
