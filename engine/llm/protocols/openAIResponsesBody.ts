/** A request in the words of OpenAI's Responses. */
import { Effect, Schema } from "effect"
import type { ContentPart, ReasoningPart, ToolResultPart } from "../Content.ts"
import type { LLMError } from "../LLMError.ts"
import type { LLMRequest } from "../LLMRequest.ts"
import type { Message } from "../Message.ts"
import { JsonObject, TextVerbosity } from "../Options.ts"
import * as Shared from "../ProviderShared.ts"
import type { ToolDefinition } from "../Tool.ts"
import type { ToolContent } from "../ToolOutput.ts"
import { asParameters, modelCompatibility } from "../toolSchema/ToolSchemaProjection.ts"
import * as Options from "./openAIOptions.ts"
import { present } from "./present.ts"

export const LABEL = "OpenAI Responses"

const InputText = Schema.Struct({ type: Schema.tag("input_text"), text: Schema.String })
const InputImage = Schema.Struct({ type: Schema.tag("input_image"), image_url: Schema.String })
const InputPart = Schema.Union([InputText, InputImage])
const OutputText = Schema.Struct({ type: Schema.tag("output_text"), text: Schema.String })
const SummaryText = Schema.Struct({ type: Schema.tag("summary_text"), text: Schema.String })

const SystemMessage = Schema.Struct({ role: Schema.tag("system"), content: Schema.String })
const UserMessage = Schema.Struct({ role: Schema.tag("user"), content: Schema.Array(InputPart) })
const AssistantMessage = Schema.Struct({ role: Schema.tag("assistant"), content: Schema.Array(OutputText) })
const Reasoning = Schema.Struct({
  type: Schema.tag("reasoning"),
  id: Schema.optional(Schema.String),
  summary: Schema.Array(SummaryText),
  encrypted_content: Schema.optional(Schema.NullOr(Schema.String)),
})
const ItemReference = Schema.Struct({ type: Schema.tag("item_reference"), id: Schema.String })
const FunctionCall = Schema.Struct({
  type: Schema.tag("function_call"),
  call_id: Schema.String,
  name: Schema.String,
  arguments: Schema.String,
})
const FunctionCallOutput = Schema.Struct({
  type: Schema.tag("function_call_output"),
  call_id: Schema.String,
  output: Schema.Union([Schema.String, Schema.Array(InputPart)]),
})

const InputItem = Schema.Union([
  SystemMessage,
  UserMessage,
  AssistantMessage,
  Reasoning,
  ItemReference,
  FunctionCall,
  FunctionCallOutput,
])
type InputItem = typeof InputItem.Type
type Reasoning = typeof Reasoning.Type

const ToolChoice = Schema.Union([
  Schema.Literals(["auto", "none", "required"]),
  Schema.Struct({ type: Schema.tag("function"), name: Schema.String }),
])

const optionalNumber = Schema.optional(Schema.Finite)

/** What is sent however a request travels. */
export const coreFields = {
  model: Schema.String,
  input: Schema.Array(InputItem),
  instructions: Schema.optional(Schema.String),
  tools: Schema.optional(
    Schema.Array(
      Schema.Struct({
        type: Schema.tag("function"),
        name: Schema.String,
        description: Schema.String,
        parameters: JsonObject,
        strict: Schema.optional(Schema.Boolean),
      }),
    ),
  ),
  tool_choice: Schema.optional(ToolChoice),
  store: Schema.optional(Schema.Boolean),
  service_tier: Schema.optional(Options.OpenAIServiceTier),
  prompt_cache_key: Schema.optional(Schema.String),
  include: Schema.optional(Schema.Array(Options.OpenAIResponseIncludable)),
  reasoning: Schema.optional(
    Schema.Struct({
      effort: Schema.optional(Options.OpenAIReasoningEffort),
      summary: Schema.optional(Options.OpenAIReasoningSummary),
    }),
  ),
  text: Schema.optional(Schema.Struct({ verbosity: TextVerbosity })),
  max_output_tokens: optionalNumber,
  temperature: optionalNumber,
  top_p: optionalNumber,
} as const

export const Body = Schema.Struct({ ...coreFields, stream: Schema.Literal(true) })
export type Body = typeof Body.Type

const inputText = (text: string) => InputText.make({ text })
const inputImage = ({ dataUrl }: Shared.Media) => InputImage.make({ image_url: dataUrl })

export const lowerUserContent = Effect.fn("OpenAIResponses.lowerUserContent")(function* (part: ContentPart) {
  if (part.type === "text") return inputText(part.text)
  if (part.type !== "media") return yield* Shared.unsupportedContent(LABEL, "user", ["text", "media"])
  return inputImage(yield* Shared.validateMedia(LABEL, part, Shared.IMAGE_MIMES))
})

export const lowerToolResultContentItem = Effect.fn("OpenAIResponses.lowerToolResultContentItem")(function* (
  item: ToolContent,
) {
  if (item.type === "text") return inputText(item.text)
  return inputImage(yield* Shared.validateToolFile(LABEL, item, Shared.IMAGE_MIMES))
})

export const lowerToolResultOutput = Effect.fn("OpenAIResponses.lowerToolResultOutput")(function* (
  part: ToolResultPart,
) {
  if (part.result.type !== "content") return Shared.toolResultText(part)
  return yield* Effect.forEach(part.result.value, lowerToolResultContentItem)
})

const itemIdOf = ({ providerMetadata }: Pick<ContentPart & ReasoningPart, "providerMetadata">) => {
  const id = providerMetadata?.["openai"]?.["itemId"]
  return typeof id === "string" && id !== "" ? id : undefined
}

/** The provider knows its own thoughts by their id or by their seal, and takes no others. */
export const lowerReasoning = (part: ReasoningPart): Reasoning | undefined => {
  const id = itemIdOf(part)
  const sealed = part.providerMetadata?.["openai"]?.["reasoningEncryptedContent"]
  if (id === undefined && typeof sealed !== "string") return undefined
  return {
    type: "reasoning",
    ...(id !== undefined && { id }),
    summary: part.text === "" ? [] : [SummaryText.make({ text: part.text })],
    ...((typeof sealed === "string" || sealed === null) && { encrypted_content: sealed }),
  }
}

const withSummary = (known: Reasoning, { summary, encrypted_content: sealed }: Reasoning): Reasoning => ({
  ...known,
  summary: [...known.summary, ...summary],
  ...(typeof sealed === "string" && { encrypted_content: sealed }),
})

/** The items of one message. What the provider keeps is only pointed at, once. */
class AssistantItems {
  readonly items: Array<InputItem> = []
  readonly #isStored: boolean
  readonly #references = new Set<string>()
  /** Where each thought stands. */
  readonly #thoughts = new Map<string, number>()

  constructor(isStored: boolean) {
    this.#isStored = isStored
  }

  /** Texts that follow each other are one message. */
  text(text: string, follows: boolean) {
    const last = follows ? this.items.at(-1) : undefined
    const before = last && "role" in last && last.role === "assistant" ? last.content : []
    if (before.length > 0) this.items.pop()
    this.items.push(AssistantMessage.make({ content: [...before, OutputText.make({ text })] }))
  }

  reasoning(part: ReasoningPart) {
    const thought = lowerReasoning(part)
    if (!thought) return
    const { id, ...item } = thought
    // Whoever keeps conversations can have left the id out.
    if (id === undefined) return void this.items.push(item)
    if (this.#isStored) return this.reference(id)
    const index = this.#thoughts.get(id)
    if (index === undefined) this.#thoughts.set(id, this.items.push(item) - 1)
    else this.items[index] = withSummary(this.items[index] as Reasoning, item)
  }

  /** Nothing is left of what the provider didn't keep. */
  reference(id: string | undefined) {
    if (!this.#isStored || id === undefined || this.#references.has(id)) return
    this.#references.add(id)
    this.items.push(ItemReference.make({ id }))
  }
}

const assistantParts = ["text", "reasoning", "tool-call", "tool-result"] as const

const lowerAssistantMessage = ({ content }: Message, isStored: boolean): ReadonlyArray<InputItem> | undefined => {
  const lowered = new AssistantItems(isStored)
  for (const [index, part] of content.entries()) {
    if (part.type === "text") lowered.text(part.text, content[index - 1]?.type === "text")
    else if (part.type === "reasoning") lowered.reasoning(part)
    else if (part.type === "tool-result" && part.providerExecuted) lowered.reference(itemIdOf(part))
    else if (part.type !== "tool-call") return undefined
    else if (!part.providerExecuted) {
      const { id, name, input } = part
      lowered.items.push(FunctionCall.make({ call_id: id, name, arguments: Shared.encodeJson(input) }))
    }
  }
  return lowered.items
}

const lowerToolResult = Effect.fnUntraced(function* (part: ContentPart) {
  if (part.type !== "tool-result") return yield* Shared.unsupportedContent(LABEL, "tool", ["tool-result"])
  return FunctionCallOutput.make({ call_id: part.id, output: yield* lowerToolResultOutput(part) })
})

const lowerMessage = (message: Message, isStored: boolean): Effect.Effect<ReadonlyArray<InputItem>, LLMError> => {
  if (message.role === "tool") return Effect.forEach(message.content, lowerToolResult)
  if (message.role === "assistant") {
    const items = lowerAssistantMessage(message, isStored)
    return items ? Effect.succeed(items) : Effect.fail(Shared.unsupportedContent(LABEL, "assistant", assistantParts))
  }
  return Effect.map(Effect.forEach(message.content, lowerUserContent), (content) => [UserMessage.make({ content })])
}

/** News for the model joins what the user has just said, if that is the last thing. */
const withUpdate = (lowered: ReadonlyArray<InputItem>, text: string): ReadonlyArray<InputItem> => {
  const last = lowered.at(-1)
  const isUsers = last && "role" in last && last.role === "user"
  return isUsers
    ? lowered.with(-1, UserMessage.make({ content: [...last.content, inputText(text)] }))
    : [...lowered, UserMessage.make({ content: [inputText(text)] })]
}

/** The provider can't read thoughts that it has neither kept nor sealed. */
const isUnreadable = (item: InputItem) =>
  "type" in item && item.type === "reasoning" && typeof item.encrypted_content !== "string"

export const lowerMessages = Effect.fn("OpenAIResponses.lowerMessages")(function* (request: LLMRequest) {
  const { system, messages } = request
  const isStored = Options.store(request) !== false
  let lowered: ReadonlyArray<InputItem> =
    system.length > 0 ? [SystemMessage.make({ content: Shared.joinText(system) })] : []
  for (const message of messages) {
    lowered =
      message.role === "system"
        ? withUpdate(lowered, (yield* Shared.wrappedSystemUpdate(LABEL, message)).text)
        : [...lowered, ...(yield* lowerMessage(message, isStored))]
  }
  return isStored ? lowered : lowered.filter((item) => !isUnreadable(item))
})

export const lowerOptions = Effect.fn("OpenAIResponses.lowerOptions")(function* (request: LLMRequest) {
  const effort = Options.reasoningEffort(request) || undefined
  if (effort !== undefined && !Options.isReasoningEffort(effort)) {
    return yield* Shared.invalidRequest(`${LABEL} does not support reasoning effort ${effort}`)
  }
  const summary = Options.reasoningSummary(request)
  const verbosity = Options.textVerbosity(request)
  return present({
    instructions: Options.instructions(request) || undefined,
    store: Options.store(request),
    service_tier: Options.serviceTier(request),
    prompt_cache_key: Options.promptCacheKey(request) || undefined,
    include: Options.include(request),
    reasoning: effort || summary ? present({ effort, summary }) : undefined,
    text: verbosity && { verbosity },
  })
})

/** Left to itself, the provider makes every parameter of a tool a required one. */
const lowerTool =
  ({ model }: LLMRequest) =>
  ({ name, description, inputSchema }: ToolDefinition) => {
    const parameters = asParameters(modelCompatibility(inputSchema, model.compatibility?.toolSchema))
    return { type: "function", name, description, parameters, strict: false } as const
  }

type Choice = typeof ToolChoice.Type

const toolChoices = {
  auto: (): Choice => "auto",
  none: (): Choice => "none",
  required: (): Choice => "required",
  tool: (name: string): Choice => ({ type: "function", name }),
}

export const fromRequest = Effect.fn("OpenAIResponses.fromRequest")(function* (request: LLMRequest) {
  const { model, tools, toolChoice, generation } = request
  const options = yield* lowerOptions(request)
  return {
    model: model.id,
    input: yield* lowerMessages(request),
    ...(tools.length > 0 && { tools: tools.map(lowerTool(request)) }),
    ...(toolChoice && { tool_choice: yield* Shared.matchToolChoice(LABEL, toolChoice, toolChoices) }),
    stream: true,
    ...present({
      max_output_tokens: generation?.maxTokens,
      temperature: generation?.temperature,
      top_p: generation?.topP,
    }),
    ...options,
  } satisfies Body
})
