/** A request in the words of chat completions. */
import { Effect, Schema } from "effect"
import type { ContentPart, MediaPart, ToolResultPart } from "../Content.ts"
import type { LLMError } from "../LLMError.ts"
import type { LLMRequest } from "../LLMRequest.ts"
import type { Message } from "../Message.ts"
import { isRecord, JsonObject } from "../Options.ts"
import * as Shared from "../ProviderShared.ts"
import type { ToolDefinition } from "../Tool.ts"
import { asParameters, modelCompatibility } from "../toolSchema/ToolSchemaProjection.ts"
import * as Options from "./openAIOptions.ts"
import { present } from "./present.ts"

export const LABEL = "OpenAI Chat"

const TextItem = Schema.Struct({ type: Schema.tag("text"), text: Schema.String })
const ImageItem = Schema.Struct({ type: Schema.tag("image_url"), image_url: Schema.Struct({ url: Schema.String }) })
type Item = typeof TextItem.Type | typeof ImageItem.Type

const ToolCall = Schema.Struct({
  id: Schema.String,
  type: Schema.tag("function"),
  function: Schema.Struct({ name: Schema.String, arguments: Schema.String }),
})

/** Each provider has its own word for the thoughts that it wants back. */
const thoughtFields = {
  reasoning_content: Schema.optional(Schema.String),
  reasoning: Schema.optional(Schema.String),
  reasoning_text: Schema.optional(Schema.String),
}

const SystemMessage = Schema.Struct({ role: Schema.tag("system"), content: Schema.String })
const UserMessage = Schema.Struct({
  role: Schema.tag("user"),
  content: Schema.Union([Schema.String, Schema.Array(Schema.Union([TextItem, ImageItem]))]),
})
const AssistantMessage = Schema.Struct({
  role: Schema.tag("assistant"),
  content: Schema.NullOr(Schema.String),
  tool_calls: Schema.optional(Schema.Array(ToolCall)),
  ...thoughtFields,
})
const ToolMessage = Schema.Struct({ role: Schema.tag("tool"), tool_call_id: Schema.String, content: Schema.String })
const ChatMessage = Schema.Union([SystemMessage, UserMessage, AssistantMessage, ToolMessage])
type ChatMessage = typeof ChatMessage.Type

const ToolChoice = Schema.Union([
  Schema.Literals(["auto", "none", "required"]),
  Schema.Struct({ type: Schema.tag("function"), function: Schema.Struct({ name: Schema.String }) }),
])

const optionalNumber = Schema.optional(Schema.Finite)

/** Languages that are built on this one add fields of their own. */
export const bodyFields = {
  model: Schema.String,
  messages: Schema.Array(ChatMessage),
  tools: Schema.optional(
    Schema.Array(
      Schema.Struct({
        type: Schema.tag("function"),
        function: Schema.Struct({ name: Schema.String, description: Schema.String, parameters: JsonObject }),
      }),
    ),
  ),
  tool_choice: Schema.optional(ToolChoice),
  stream: Schema.Literal(true),
  stream_options: Schema.optional(Schema.Struct({ include_usage: Schema.Boolean })),
  store: Schema.optional(Schema.Boolean),
  reasoning_effort: Schema.optional(Options.OpenAIReasoningEffort),
  max_tokens: optionalNumber,
  temperature: optionalNumber,
  top_p: optionalNumber,
  frequency_penalty: optionalNumber,
  presence_penalty: optionalNumber,
  seed: optionalNumber,
  stop: Schema.optional(Schema.Array(Schema.String)),
} as const

export const Body = Schema.Struct(bodyFields)
export type Body = typeof Body.Type

const textItem = (text: string) => TextItem.make({ text })

export const lowerMedia = (part: MediaPart) =>
  Effect.map(Shared.validateMedia(LABEL, part, Shared.IMAGE_MIMES), ({ dataUrl }) =>
    ImageItem.make({ image_url: { url: dataUrl } }),
  )

const lowerUserPart = (part: ContentPart): Effect.Effect<Item, LLMError> => {
  if (part.type === "text") return Effect.succeed(textItem(part.text))
  return part.type === "media"
    ? lowerMedia(part)
    : Effect.fail(Shared.unsupportedContent(LABEL, "user", ["text", "media"]))
}

const isText = (item: Item): item is typeof TextItem.Type => item.type === "text"

export const lowerUserMessage = Effect.fn("OpenAIChat.lowerUserMessage")(function* ({ content }: Message) {
  const items = yield* Effect.forEach(content, lowerUserPart)
  return UserMessage.make({ content: items.every(isText) ? items.map(({ text }) => text).join("") : items })
})

/** Models that think want their thoughts back. Some callers keep them beside the parts, under their provider's word. */
const thoughtsOf = ({ content, native }: Message): Readonly<Record<string, string>> => {
  const parts = content.flatMap((part) => (part.type === "reasoning" ? [part.text] : []))
  if (parts.length > 0) return { reasoning_content: parts.join("") }
  const kept = native?.["openaiCompatible"]
  const texts = Object.entries(isRecord(kept) ? kept : {}).filter(
    (entry): entry is [string, string] => Object.hasOwn(thoughtFields, entry[0]) && typeof entry[1] === "string",
  )
  return Object.fromEntries(texts)
}

export const lowerAssistantMessage = Effect.fn("OpenAIChat.lowerAssistantMessage")(function* (message: Message) {
  const { content } = message
  const allowed = ["text", "reasoning", "tool-call"] as const
  if (!content.every((part) => Shared.supportsContent(part, allowed))) {
    return yield* Shared.unsupportedContent(LABEL, "assistant", allowed)
  }
  const texts = content.filter((part) => Shared.supportsContent(part, ["text"]))
  const calls = content.filter((part) => Shared.supportsContent(part, ["tool-call"]))
  const toolCalls = calls.map(({ id, name, input }) =>
    ToolCall.make({ id, function: { name, arguments: Shared.encodeJson(input) } }),
  )
  return AssistantMessage.make({
    content: texts.length > 0 ? Shared.joinText(texts) : null,
    ...(toolCalls.length > 0 && { tool_calls: toolCalls }),
    ...thoughtsOf(message),
  })
})

interface LoweredResult {
  readonly message: ChatMessage
  /** Results hold only text here: their pictures go into a message of the user's. */
  readonly images: ReadonlyArray<Item>
}

const lowerToolResult = Effect.fnUntraced(function* (part: ToolResultPart) {
  const { id, result } = part
  const messageOf = (content: string) => ToolMessage.make({ tool_call_id: id, content })
  if (result.type !== "content") return { message: messageOf(Shared.toolResultText(part)), images: [] }
  const texts = result.value.flatMap((item) => (item.type === "text" ? [item.text] : []))
  const files = result.value.flatMap((item) => (item.type === "file" ? [item] : []))
  const images = yield* Effect.forEach(files, ({ mime, uri, name }) =>
    lowerMedia({ type: "media", mediaType: mime, data: uri, filename: name }),
  )
  return { message: messageOf(texts.join("\n")), images } satisfies LoweredResult
})

export const lowerToolMessages = Effect.fn("OpenAIChat.lowerToolMessages")(function* ({ content }: Message) {
  const results = content.filter((part) => Shared.supportsContent(part, ["tool-result"]))
  if (results.length < content.length) return yield* Shared.unsupportedContent(LABEL, "tool", ["tool-result"])
  const lowered = yield* Effect.forEach(results, lowerToolResult)
  return { messages: lowered.map(({ message }) => message), images: lowered.flatMap(({ images }) => images) }
})

export const lowerMessage = (message: Message) =>
  message.role === "assistant" ? lowerAssistantMessage(message) : lowerUserMessage(message)

/** News for the model joins what the user has just said, if that is the last thing. */
const withUpdate = (lowered: ReadonlyArray<ChatMessage>, images: ReadonlyArray<Item>, text: string) => {
  const last = lowered.at(-1)
  if (images.length > 0) return [...lowered, UserMessage.make({ content: [...images, textItem(text)] })]
  if (last?.role !== "user") return [...lowered, UserMessage.make({ content: text })]
  const content = typeof last.content === "string" ? `${last.content}\n${text}` : [...last.content, textItem(text)]
  return lowered.with(-1, UserMessage.make({ content }))
}

export const lowerMessages = Effect.fn("OpenAIChat.lowerMessages")(function* ({ system, messages }: LLMRequest) {
  let lowered: ReadonlyArray<ChatMessage> =
    system.length > 0 ? [SystemMessage.make({ content: Shared.joinText(system) })] : []
  let images: ReadonlyArray<Item> = []
  const flush = () => {
    if (images.length > 0) lowered = [...lowered, UserMessage.make({ content: images })]
    images = []
  }
  for (const message of messages) {
    if (message.role === "system") {
      const { text } = yield* Shared.wrappedSystemUpdate(LABEL, message)
      lowered = withUpdate(lowered, images, text)
      images = []
    } else if (message.role === "tool") {
      const results = yield* lowerToolMessages(message)
      lowered = [...lowered, ...results.messages]
      images = [...images, ...results.images]
    } else {
      flush()
      lowered = [...lowered, yield* lowerMessage(message)]
    }
  }
  flush()
  return lowered
})

export const lowerOptions = Effect.fn("OpenAIChat.lowerOptions")(function* (request: LLMRequest) {
  const effort = Options.reasoningEffort(request)
  if (effort !== undefined && !Options.isReasoningEffort(effort)) {
    return yield* Shared.invalidRequest(`${LABEL} does not support reasoning effort ${effort}`)
  }
  return present({ store: Options.store(request), reasoning_effort: effort })
})

const lowerTool =
  ({ model }: LLMRequest) =>
  ({ name, description, inputSchema }: ToolDefinition) => {
    const parameters = asParameters(modelCompatibility(inputSchema, model.compatibility?.toolSchema))
    return { type: "function", function: { name, description, parameters } } as const
  }

type Choice = typeof ToolChoice.Type

const toolChoices = {
  auto: (): Choice => "auto",
  none: (): Choice => "none",
  required: (): Choice => "required",
  tool: (name: string): Choice => ({ type: "function", function: { name } }),
}

export const fromRequest = Effect.fn("OpenAIChat.fromRequest")(function* (request: LLMRequest) {
  const { model, tools, toolChoice, generation } = request
  return {
    model: model.id,
    messages: yield* lowerMessages(request),
    ...(tools.length > 0 && { tools: tools.map(lowerTool(request)) }),
    ...(toolChoice && {
      tool_choice: yield* Shared.matchToolChoice(LABEL, toolChoice, toolChoices),
    }),
    stream: true,
    stream_options: { include_usage: true },
    ...(yield* lowerOptions(request)),
    ...present({
      max_tokens: generation?.maxTokens,
      temperature: generation?.temperature,
      top_p: generation?.topP,
      frequency_penalty: generation?.frequencyPenalty,
      presence_penalty: generation?.presencePenalty,
      seed: generation?.seed,
      stop: generation?.stop,
    }),
  } satisfies Body
})
