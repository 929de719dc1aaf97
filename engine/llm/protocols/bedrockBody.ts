/** A request in the words of Amazon Bedrock's Converse. */
import { Effect, Schema } from "effect"
import type { CacheHint } from "../CachePolicy.ts"
import type { ContentPart, ReasoningPart, TextPart, ToolResultPart } from "../Content.ts"
import type { LLMError } from "../LLMError.ts"
import type { LLMRequest } from "../LLMRequest.ts"
import type { Message } from "../Message.ts"
import { JsonObject } from "../Options.ts"
import * as Shared from "../ProviderShared.ts"
import type { ToolContent } from "../ToolOutput.ts"
import { modelCompatibility } from "../toolSchema/ToolSchemaProjection.ts"
import * as BedrockMedia from "./BedrockMedia.ts"
import { CacheBudget, warnDropped } from "./CacheBudget.ts"
import { claudeToolCallId } from "./claudeToolCallId.ts"
import { present } from "./present.ts"

const { LABEL } = BedrockMedia

/**
 * A block is known by the name of its one member, not by a `type` field, so code further down can
 * tell blocks apart with `in`.
 */
const Text = Schema.Struct({ text: Schema.String })
const CachePoint = Schema.Struct({ cachePoint: Schema.Struct({ type: Schema.Literal("default") }) })
const ToolUse = Schema.Struct({
  toolUse: Schema.Struct({ toolUseId: Schema.String, name: Schema.String, input: Schema.Unknown }),
})
const ToolResult = Schema.Struct({
  toolResult: Schema.Struct({
    toolUseId: Schema.String,
    content: Schema.Array(Schema.Union([Text, Schema.Struct({ json: Schema.Unknown }), BedrockMedia.Image])),
    status: Schema.optional(Schema.Literals(["success", "error"])),
  }),
})
const Reasoning = Schema.Struct({
  reasoningContent: Schema.Union([
    Schema.Struct({ reasoningText: Schema.Struct({ text: Schema.String, signature: Schema.optional(Schema.String) }) }),
    Schema.Struct({ redactedContent: Schema.String }),
  ]),
})

const UserBlock = Schema.Union([Text, BedrockMedia.Image, BedrockMedia.Document, ToolResult, CachePoint])
const AssistantBlock = Schema.Union([Text, Reasoning, ToolUse, CachePoint])
type UserBlock = typeof UserBlock.Type
type AssistantBlock = typeof AssistantBlock.Type

/**
 * There are just two roles here. Tool results and system updates therefore travel inside user
 * messages, which is why a user's block may be a tool result.
 */
const Lowered = Schema.Union([
  Schema.Struct({ role: Schema.tag("user"), content: Schema.Array(UserBlock) }),
  Schema.Struct({ role: Schema.tag("assistant"), content: Schema.Array(AssistantBlock) }),
])
type Lowered = typeof Lowered.Type

const ToolSpec = Schema.Struct({
  toolSpec: Schema.Struct({
    name: Schema.String,
    description: Schema.String,
    inputSchema: Schema.Struct({ json: JsonObject }),
  }),
})

const nothing = Schema.Struct({})
/**
 * It has no way to say "none"; `lowerTools` gets that by leaving the tools out.
 */
const ToolChoice = Schema.Union([
  Schema.Struct({ auto: nothing }),
  Schema.Struct({ any: nothing }),
  Schema.Struct({ tool: Schema.Struct({ name: Schema.String }) }),
])

const optionalNumber = Schema.optional(Schema.Finite)

export const Body = Schema.Struct({
  modelId: Schema.String,
  messages: Schema.Array(Lowered),
  system: Schema.optional(Schema.Array(Schema.Union([Text, CachePoint]))),
  inferenceConfig: Schema.optional(
    Schema.Struct({
      maxTokens: optionalNumber,
      temperature: optionalNumber,
      topP: optionalNumber,
      stopSequences: Schema.optional(Schema.Array(Schema.String)),
    }),
  ),
  toolConfig: Schema.optional(
    Schema.Struct({
      tools: Schema.Array(Schema.Union([ToolSpec, CachePoint])),
      toolChoice: Schema.optional(ToolChoice),
    }),
  ),
  additionalModelRequestFields: Schema.optional(JsonObject),
})
export type Body = typeof Body.Type

/** It stands behind what it marks. */
const marked = <Block>(block: Block, hint: CacheHint | undefined, budget: CacheBudget) =>
  budget.grants(hint) ? [block, { cachePoint: { type: "default" as const } }] : [block]

/** The provider refuses blank texts. */
const textBlocks = ({ text, cache }: Pick<TextPart, "text" | "cache">, budget: CacheBudget) =>
  text.trim() === "" ? [] : marked({ text }, cache, budget)

/** Some models take thoughts for words if nobody has signed them. */
const reasoningBlocks = ({ text, encrypted, providerMetadata }: ReasoningPart): ReadonlyArray<AssistantBlock> => {
  // A signature under `bedrock` comes before the part's `encrypted`, which stands in only where
  // the former is undefined.
  const { signature = encrypted, redactedContent } = providerMetadata?.["bedrock"] ?? {}
  // Sealed thoughts go back as they came, and the part's text is left behind.
  if (typeof redactedContent === "string") return [{ reasoningContent: { redactedContent } }]
  // An unsigned thought yields no block at all. Where it was all the message had, the message ends
  // up empty and `lowerMessages` leaves it out.
  return typeof signature === "string" ? [{ reasoningContent: { reasoningText: { text, signature } } }] : []
}

const assistantParts = ["text", "reasoning", "tool-call"] as const

/**
 * A part becomes a list because it can yield no block (blank text), one, or two (a text and its
 * cache mark).
 */
const lowerAssistantPart = (
  part: ContentPart,
  budget: CacheBudget,
): Effect.Effect<ReadonlyArray<AssistantBlock>, LLMError> => {
  if (part.type === "text") return Effect.succeed(textBlocks(part, budget))
  if (part.type === "reasoning") return Effect.succeed(reasoningBlocks(part))
  if (part.type !== "tool-call") return Effect.fail(Shared.unsupportedContent(LABEL, "assistant", assistantParts))
  // `lowerToolResult` puts its id through the same function, so call and result still match:
  // "functions.save:0" is "functions_save_0" in both. Changing one side alone would part them.
  return Effect.succeed([{ toolUse: { toolUseId: claudeToolCallId(part.id), name: part.name, input: part.input } }])
}

const lowerUserPart = (part: ContentPart, budget: CacheBudget): Effect.Effect<ReadonlyArray<UserBlock>, LLMError> => {
  if (part.type === "text") return Effect.succeed(textBlocks(part, budget))
  if (part.type !== "media") return Effect.fail(Shared.unsupportedContent(LABEL, "user", ["text", "media"]))
  return Effect.map(BedrockMedia.lower(part), (block) => [block])
}

const lowerResultItem = Effect.fnUntraced(function* (item: ToolContent) {
  if (item.type === "text") return { text: item.text }
  const { mime, uri, name } = item
  const block = yield* BedrockMedia.lower({ type: "media", mediaType: mime, data: uri, filename: name })
  // The media may also come back as a document, which a user's message takes but a tool result
  // does not; then the whole request fails.
  return "image" in block ? block : yield* Shared.invalidRequest(`${LABEL} only supports image media in tool results`)
})

export const lowerToolResultContent = Effect.fn("BedrockConverse.lowerToolResultContent")(function* (
  part: ToolResultPart,
) {
  // JSON goes as it is, content item by item in its order, and the other kinds, errors among them,
  // as text.
  const { type, value } = part.result
  if (type === "json") return [{ json: value }]
  return type === "content" ? yield* Effect.forEach(value, lowerResultItem) : [{ text: Shared.toolResultText(part) }]
})

export const lowerToolResult = Effect.fn("BedrockConverse.lowerToolResult")(function* (part: ToolResultPart) {
  const content = yield* lowerToolResultContent(part)
  const status = part.result.type === "error" ? ("error" as const) : ("success" as const)
  return { toolResult: { toolUseId: claudeToolCallId(part.id), content, status } }
})

const lowerToolPart = (part: ContentPart, budget: CacheBudget): Effect.Effect<ReadonlyArray<UserBlock>, LLMError> =>
  part.type === "tool-result"
    ? Effect.map(lowerToolResult(part), (block) => marked(block, part.cache, budget))
    : Effect.fail(Shared.unsupportedContent(LABEL, "tool", ["tool-result"]))

const lowerMessage = ({ role, content }: Message, budget: CacheBudget): Effect.Effect<Lowered, LLMError> => {
  if (role === "assistant") {
    const blocks = Effect.forEach(content, (part) => lowerAssistantPart(part, budget))
    return Effect.map(blocks, (lowered) => ({ role, content: lowered.flat() }))
  }
  const lower = role === "tool" ? lowerToolPart : lowerUserPart
  // `Effect.forEach` goes through the parts one after another, so the cache budget is spent in
  // their order. `flat` then joins the lists of blocks into one.
  const blocks = Effect.forEach(content, (part) => lower(part, budget))
  return Effect.map(blocks, (lowered) => ({ role: "user", content: lowered.flat() }))
}

/** News for the model joins what the user has just said, if that is the last thing. */
const withUpdate = (lowered: ReadonlyArray<Lowered>, blocks: ReadonlyArray<UserBlock>): ReadonlyArray<Lowered> => {
  // On an empty list this is undefined, and the update opens a user message of its own. Tool
  // results count as the user's too, so an update after them joins their message.
  const last = lowered.at(-1)
  return last?.role === "user"
    ? lowered.with(-1, { role: "user", content: [...last.content, ...blocks] })
    : [...lowered, { role: "user", content: blocks }]
}

export const lowerMessages = Effect.fn("BedrockConverse.lowerMessages")(function* (
  { messages }: LLMRequest,
  budget: CacheBudget,
) {
  let lowered: ReadonlyArray<Lowered> = []
  for (const message of messages) {
    if (message.role === "system") {
      // System messages inside the conversation do not move to `system`: wrapped as updates, they
      // keep their place among the messages.
      lowered = withUpdate(lowered, textBlocks(yield* Shared.wrappedSystemUpdate(LABEL, message), budget))
    } else {
      const added = yield* lowerMessage(message, budget)
      // An empty message would be refused.
      if (added.content.length > 0) lowered = [...lowered, added]
    }
  }
  return lowered
})

type Choice = typeof ToolChoice.Type

const toolChoices = {
  auto: (): Choice => ({ auto: {} }),
  // Never reaches the body, as `lowerTools` takes its early exit for "none".
  none: (): Choice | undefined => undefined,
  required: (): Choice => ({ any: {} }),
  tool: (name: string): Choice => ({ tool: { name } }),
}

/** A conversation with calls is refused if the request itself names no tool. */
const placeholder = {
  toolSpec: { name: "_noop", description: "Never call this.", inputSchema: { json: { type: "object" } } },
}

/**
 * Looks at the whole conversation, since a call made long ago still needs a tool to be named.
 */
const hasCalls = ({ messages }: LLMRequest) =>
  messages.some(({ content }) => content.some(({ type }) => type === "tool-call"))

const lowerTools = Effect.fnUntraced(function* (request: LLMRequest, budget: CacheBudget) {
  const { tools, toolChoice, model } = request
  const choice = toolChoice && (yield* Shared.matchToolChoice(LABEL, toolChoice, toolChoices))
  // With no tools, or with "none" chosen, the real ones stay out. Say one tool is offered, the
  // choice is "none" and an earlier message holds a call: the result is the placeholder alone,
  // without a choice. Had there been no call, `toolConfig` would be missing altogether.
  if (tools.length === 0 || toolChoice?.type === "none") return hasCalls(request) ? { tools: [placeholder] } : undefined
  // `flatMap`, because a marked tool is two entries: the spec and the cache point behind it.
  const specs = tools.flatMap(({ name, description, inputSchema, cache }) => {
    const json = modelCompatibility(inputSchema, model.compatibility?.toolSchema)
    return marked({ toolSpec: { name, description, inputSchema: { json } } }, cache, budget)
  })
  return { tools: specs, ...present({ toolChoice: choice }) }
})

const lowerGeneration = ({ generation }: LLMRequest) => {
  const config = present({
    maxTokens: generation?.maxTokens,
    temperature: generation?.temperature,
    topP: generation?.topP,
    stopSequences: generation?.stop?.length ? generation.stop : undefined,
  })
  // With nothing set, the caller leaves the whole member out and sends no empty object. An empty
  // list of stops counts as not set.
  return Object.keys(config).length > 0 ? config : undefined
}

/**
 * `topK` has no place in `inferenceConfig`, so it goes out as `top_k` among the model's additional
 * fields. Optional members without a value are left out of the body.
 */
export const fromRequest = Effect.fn("BedrockConverse.fromRequest")(function* (request: LLMRequest) {
  const { model, system, generation } = request
  // One budget serves the whole request: tools, instructions and messages draw on it in turn, and
  // what is refused a mark is still sent, only without one.
  const budget = new CacheBudget()
  // The marks are handed out in this order.
  const toolConfig = yield* lowerTools(request, budget)
  const instructions = system.flatMap((part) => textBlocks(part, budget))
  const messages = yield* lowerMessages(request, budget)
  // Has to follow all three, as only then is it known which marks were dropped.
  yield* warnDropped(LABEL, budget)
  return {
    modelId: model.id,
    messages,
    ...present({
      system: instructions.length > 0 ? instructions : undefined,
      inferenceConfig: lowerGeneration(request),
      toolConfig,
      additionalModelRequestFields: generation?.topK === undefined ? undefined : { top_k: generation.topK },
    }),
  } satisfies Body
})
