/** The options that only OpenAI's languages know. Those of another provider that speaks them stand under its own name. */
import { Schema } from "effect"
import type { LLMRequest } from "../LLMRequest.ts"
import { ReasoningEfforts, TextVerbosity } from "../Options.ts"

type Effort = Exclude<(typeof ReasoningEfforts)[number], "max">

export const OpenAIReasoningEfforts = ReasoningEfforts.filter((effort): effort is Effort => effort !== "max")
export const OpenAIReasoningEffort = Schema.Literals(OpenAIReasoningEfforts)

export const OpenAIResponseIncludable = Schema.Literals([
  "file_search_call.results",
  "web_search_call.results",
  "web_search_call.action.sources",
  "message.input_image.image_url",
  "computer_call_output.output.image_url",
  "code_interpreter_call.outputs",
  "reasoning.encrypted_content",
  "message.output_text.logprobs",
])

export const OpenAIReasoningSummary = Schema.Literals(["auto", "concise", "detailed"])
export const OpenAIServiceTier = Schema.Literals(["auto", "default", "flex", "priority"])

/** Absent where the value is of another kind. */
const option =
  <A>(key: string, schema: Schema.Codec<A, unknown>) =>
  ({ providerOptions, model }: LLMRequest): A | undefined => {
    const value = { ...providerOptions?.["openai"], ...providerOptions?.[model.provider] }[key]
    return Schema.is(schema)(value) ? value : undefined
  }

export const store = option("store", Schema.Boolean)
/** Any text: a protocol refuses the efforts that it doesn't know. */
export const reasoningEffort = option("reasoningEffort", Schema.String)
export const reasoningSummary = option("reasoningSummary", OpenAIReasoningSummary)
export const promptCacheKey = option("promptCacheKey", Schema.String)
export const include = option("include", Schema.Array(OpenAIResponseIncludable))
export const textVerbosity = option("textVerbosity", TextVerbosity)
export const serviceTier = option("serviceTier", OpenAIServiceTier)
export const instructions = option("instructions", Schema.String)

export const isReasoningEffort = Schema.is(OpenAIReasoningEffort)
