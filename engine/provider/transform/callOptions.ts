/** The options of a call that depend on the model and its client package. */
import { deepMerge, isPlainRecord } from "../deepMerge.ts"
import { own } from "../own.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import { isKimiFamily } from "./isKimiFamily.ts"
import { sdkKey } from "./sdkKey.ts"
import { type CallOptions, INCLUDE_ENCRYPTED_REASONING, summarizedThinking } from "./variantShapes.ts"

type Model = ProviderV1.Model

export interface Input {
  readonly model: Model
  readonly sessionID: string
  /** Those of the model's provider. */
  readonly providerOptions: CallOptions
}

/** What one peculiarity adds. A later one wins. */
type Rule = (input: Input) => CallOptions | false | undefined

const isOneOf =
  (...names: ReadonlyArray<string>) =>
  ({ api }: Model) =>
    names.includes(api.npm)

const isOpenAI = isOneOf("@ai-sdk/openai")
const isAzure = isOneOf("@ai-sdk/azure")
const isMantle = isOneOf("@ai-sdk/amazon-bedrock/mantle")
const isCopilot = isOneOf("@ai-sdk/github-copilot")
const isAnthropic = isOneOf("@ai-sdk/anthropic")
const isVertexAnthropic = isOneOf("@ai-sdk/google-vertex/anthropic")
const isCompatible = isOneOf("@ai-sdk/openai-compatible")
const isRouter = isOneOf("@openrouter/ai-sdk-provider", "@llmgateway/ai-sdk-provider")
const isGoogle = isOneOf("@ai-sdk/google", "@ai-sdk/google-vertex")
const hasPlainCacheKey = isOneOf("@ai-sdk/deepinfra", "@ai-sdk/cerebras")
const hasCacheKey = isOneOf(
  ...["@ai-sdk/openai", "@ai-sdk/azure", "@ai-sdk/xai", "@ai-sdk/mistral"],
  "venice-ai-sdk-provider",
)
const storesByDefault = isOneOf(
  ...["@ai-sdk/openai", "@ai-sdk/github-copilot", "@ai-sdk/amazon-bedrock/mantle", "@ai-sdk/xai", "@ai-sdk/azure"],
)

const cacheKey: Rule = ({ model, sessionID, providerOptions: { setCacheKey } }) => {
  if (setCacheKey === false) return undefined
  if (hasPlainCacheKey(model)) return { prompt_cache_key: sessionID }
  return (setCacheKey === true || hasCacheKey(model)) && { promptCacheKey: sessionID }
}

const peculiarities: ReadonlyArray<Rule> = [
  ({ model }) =>
    (isVertexAnthropic(model) || (isAnthropic(model) && !model.api.id.includes("claude"))) && { toolStreaming: false },
  ({ model }) => (model.providerID === "openai" || storesByDefault(model)) && { store: false },
  ({ model }) =>
    isRouter(model) && {
      usage: { include: true },
      ...(model.api.id.includes("gemini-3") && { reasoning: { effort: "high" } }),
    },
  ({ model: { providerID, api } }) =>
    (providerID === "baseten" || (providerID === "tessaret" && ["kimi-k2-thinking", "glm-4.6"].includes(api.id))) && {
      chat_template_args: { enable_thinking: true },
    },
  ({ model }) =>
    /zai|zhipuai/.test(model.providerID) &&
    isCompatible(model) && { thinking: { type: "enabled", clear_thinking: false } },
  ({ model }) =>
    model.providerID === "meta" &&
    isOpenAI(model) && { reasoningSummary: "auto", include: INCLUDE_ENCRYPTED_REASONING },
  ({ model }) =>
    isGoogle(model) &&
    model.capabilities.reasoning && {
      thinkingConfig: { includeThoughts: true, ...(model.api.id.includes("gemini-3") && { thinkingLevel: "high" }) },
    },
  ({ model }) =>
    model.api.id.toLowerCase().includes("minimax-m3") && isAnthropic(model) && { thinking: { type: "adaptive" } },
  ({ model }) =>
    (isAnthropic(model) || isVertexAnthropic(model)) &&
    model.capabilities.reasoning &&
    isKimiFamily(model) && { thinking: summarizedThinking, effort: "high" },
  ({ model }) =>
    model.providerID === "alibaba-cn" &&
    isCompatible(model) &&
    model.capabilities.reasoning &&
    !model.api.id.toLowerCase().includes("kimi-k2-thinking") && { enable_thinking: true },
  cacheKey,
  ({ model }) => isOneOf("@ai-sdk/gateway")(model) && { gateway: { caching: "auto" } },
]

const isGpt55OrNewer = (id: string) => {
  const [, major = 0, minor = 0] = (/gpt-(\d+)\.(\d+)/.exec(id) ?? []).map(Number)
  return major > 5 || (major === 5 && minor >= 5)
}

const gpt5: Rule = ({ model, sessionID, providerOptions }) => {
  const { providerID, api } = model
  if (!api.id.includes("gpt-5") || api.id.includes("gpt-5-chat")) return undefined
  const isTerse = api.id.includes("gpt-5.") && !/codex|-chat/.test(api.id) && providerID !== "azure"
  const isHosted = providerID.startsWith("tessaret") && providerOptions["setCacheKey"] !== false
  return {
    ...(!api.id.includes("gpt-5-pro") && {
      reasoningEffort: "medium",
      ...((isOpenAI(model) || isAzure(model) || isCopilot(model) || isMantle(model)) && { reasoningSummary: "auto" }),
      ...((isOpenAI(model) || isMantle(model)) && { include: INCLUDE_ENCRYPTED_REASONING }),
    }),
    ...(isTerse && { textVerbosity: "low" }),
    ...(isHosted && {
      promptCacheKey: sessionID,
      include: INCLUDE_ENCRYPTED_REASONING,
      reasoningSummary: "auto",
    }),
  }
}

const azureCompletions: Rule = ({ model }) => !isGpt55OrNewer(model.api.id) && { reasoningEffort: "medium" }

/** What every call starts from. The options of the model, the agent and the chosen variant are merged over it. */
export const options = (input: Input): CallOptions => {
  const isAzureChat = isAzure(input.model) && input.providerOptions["useCompletionUrls"]
  const rules = [...peculiarities, isAzureChat ? azureCompletions : gpt5]
  return Object.assign({}, ...rules.map((rule) => rule(input) || {}))
}

/** The same for small tasks, which need the least reasoning that the model has. */
export const smallOptions = (model: Model): CallOptions => {
  const [first = {}] = Object.values(model.variants ?? {})
  const isPlain = Object.keys(first).length === 0
  if (model.providerID === "openai" || isOneOf("@ai-sdk/openai", "@ai-sdk/github-copilot", "@ai-sdk/xai")(model))
    return deepMerge({ store: false }, first)
  if (["openrouter", "llmgateway"].includes(model.providerID) && isPlain && model.api.id.includes("google"))
    return { reasoning: { enabled: false } }
  return model.providerID === "venice" && isPlain ? { veniceParameters: { disableThinking: true } } : first
}

const SLUG_OVERRIDES: Readonly<Record<string, string>> = { amazon: "bedrock" }

/** A gateway passes options on to the maker of the model, whose name stands before the slash. */
const gatewayOptions = ({ id }: ProviderV1.ApiInfo, { gateway, ...others }: CallOptions): CallOptions => {
  const maker = id.includes("/") ? id.slice(0, id.indexOf("/")) : ""
  const forGateway = gateway === undefined ? {} : { gateway }
  if (Object.keys(others).length === 0) return forGateway
  if (!maker) return { gateway: isPlainRecord(gateway) ? { ...gateway, ...others } : others }
  return { ...forGateway, [own(SLUG_OVERRIDES, maker) ?? maker]: others }
}

/** OpenAI's client sends options for reasoning only to models that it knows to reason. */
const withReasoning = (model: Model, given: CallOptions): CallOptions => {
  const reasons = model.capabilities.reasoning || given["reasoningEffort"] || given["reasoningSummary"]
  return reasons && (isOpenAI(model) || isAzure(model) || isMantle(model)) ? { ...given, forceReasoning: true } : given
}

const passesOptionsOn = isOneOf(
  ...["@ai-sdk/openai-compatible", "@ai-sdk/togetherai", "@ai-sdk/vercel", "@openrouter/ai-sdk-provider"],
)

/** These packages send what they don't know as it is written, so it must bear the name that the provider knows. */
const withWireNames = (model: Model, given: CallOptions): CallOptions => {
  if (!passesOptionsOn(model) || !("promptCacheKey" in given)) return given
  const { promptCacheKey, ...others } = given
  return { ...others, prompt_cache_key: promptCacheKey }
}

/** The options of a call where its client package looks for them. */
export const providerOptions = (model: Model, given: CallOptions): CallOptions => {
  const { providerID, api } = model
  const wrapped = withWireNames(model, withReasoning(model, given))
  if (api.npm === "@ai-sdk/gateway") return gatewayOptions(api, wrapped)
  if (isAzure(model)) return { openai: wrapped, azure: wrapped }
  const isCut = isCompatible(model) || isOpenAI(model) || isAnthropic(model)
  const name = isCut ? providerID.split(".")[0]! : providerID
  return { [sdkKey(api.npm) ?? name]: wrapped }
}
