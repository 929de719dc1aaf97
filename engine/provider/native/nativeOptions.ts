/** The options of a call where the engine's own client looks for them. */
import { type GenerationOptions, isRecord, type JsonObject, type ProviderOptions } from "../../llm/Options.ts"
import { isReasoningEffort } from "../../llm/protocols/openAIOptions.ts"

export type Generation = Exclude<ConstructorParameters<typeof GenerationOptions>[0], void>

export interface NativeOptions {
  readonly generation: Generation
  readonly providerOptions?: ProviderOptions
  /** What the language at hand has no word for goes into the body as it is. */
  readonly body?: JsonObject
}

type Convert = (own: JsonObject, generation: Generation) => NativeOptions | undefined

type Names = Readonly<Record<string, string>>

const filtered = (options: JsonObject, isWanted: (name: string) => boolean): JsonObject =>
  Object.fromEntries(Object.entries(options).filter(([name]) => isWanted(name)))

/** Those that have a name there, under that name, and the others. */
const renamed = (options: JsonObject, names: Names) => {
  const known = Object.entries(options).filter(([name]) => Object.hasOwn(names, name))
  return {
    known: Object.fromEntries(known.map(([name, value]) => [names[name]!, value])) as JsonObject,
    others: filtered(options, (name) => !Object.hasOwn(names, name)),
  }
}

const isEmpty = (options: JsonObject) => Object.keys(options).length === 0

const responsesOptions = new Set([
  ...["store", "promptCacheKey", "reasoningEffort", "reasoningSummary", "include", "textVerbosity", "serviceTier"],
  "instructions",
])

const responsesFields = {
  maxToolCalls: "max_tool_calls",
  metadata: "metadata",
  parallelToolCalls: "parallel_tool_calls",
  promptCacheRetention: "prompt_cache_retention",
  safetyIdentifier: "safety_identifier",
  truncation: "truncation",
  user: "user",
}

const SEALED_THOUGHTS = "reasoning.encrypted_content"

/** What nobody keeps comes sealed, so that the model finds its thoughts again. */
const withSeal = (own: JsonObject): JsonObject => {
  const include: ReadonlyArray<unknown> = Array.isArray(own["include"]) ? own["include"] : []
  const isMissing = own["store"] === false && !include.includes(SEALED_THOUGHTS)
  return isMissing ? { ...own, include: [...include, SEALED_THOUGHTS] } : own
}

const forResponses: Convert = ({ forceReasoning: isThinking, ...given }, { temperature, topP, ...rest }) => {
  const { reasoningEffort: effort } = given
  const { known: body, others } = renamed(isThinking ? withSeal(given) : given, responsesFields)
  if (!isEmpty(filtered(others, (name) => !responsesOptions.has(name)))) return undefined
  // A model that thinks refuses to be told how to choose its words.
  const generation = isThinking && effort !== "none" ? rest : { temperature, topP, ...rest }
  if (typeof effort !== "string" || isReasoningEffort(effort)) {
    return { generation, providerOptions: { openai: others }, body }
  }
  // Newer models know efforts of their own.
  const openai = filtered(others, (name) => name !== "reasoningEffort")
  return { generation, providerOptions: { openai }, body: { ...body, reasoning: { effort } } }
}

/** The last one asks for something that the engine's own client never does. */
const messagesOptions = new Set(["thinking", "effort", "toolStreaming"])

const forMessages: Convert = (anthropic, generation) =>
  isEmpty(filtered(anthropic, (name) => !messagesOptions.has(name)))
    ? { generation, providerOptions: { anthropic } }
    : undefined

/** What is configured under these names overrules the call. */
const chatGeneration = {
  temperature: "temperature",
  top_p: "topP",
  max_tokens: "maxTokens",
  frequency_penalty: "frequencyPenalty",
  presence_penalty: "presencePenalty",
  seed: "seed",
  stop: "stop",
}
const chatFields = { reasoningEffort: "reasoning_effort", textVerbosity: "verbosity" }
const chatOwn = new Set(["model", "messages", "stream", "stream_options", "tools", "tool_choice"])

/** Providers that speak chat completions get whatever is configured for them. */
const forChat: Convert = (own, generation) => {
  // It is about answers in a wanted form, which the loop doesn't ask for.
  const asked = filtered(own, (name) => name !== "strictJsonSchema")
  const { known: chosen, others } = renamed(asked, chatGeneration)
  const { known, others: rest } = renamed(others, chatFields)
  const isOverruled = Object.keys(rest).some((name) => chatOwn.has(name))
  return isOverruled ? undefined : { generation: { ...generation, ...chosen }, body: { ...rest, ...known } }
}

const conversions: Readonly<Record<string, Convert>> = {
  "@ai-sdk/openai": forResponses,
  "@ai-sdk/anthropic": forMessages,
  "@ai-sdk/openai-compatible": forChat,
}

/** `given` are the options as the model SDK takes them. Gives nothing if some of them would get lost. */
export const nativeOptions = (npm: string, given: JsonObject, generation: Generation): NativeOptions | undefined => {
  const convert = conversions[npm]
  if (!convert) return { generation, providerOptions: given as ProviderOptions }
  const own = Object.assign({}, ...Object.values(given).filter(isRecord)) as JsonObject
  return convert(
    filtered(own, (name) => own[name] != null),
    generation,
  )
}
