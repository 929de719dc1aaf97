/** A request in the words of Google's Gemini. */
import { Effect, Schema } from "effect"
import type { ContentPart, ToolResultPart } from "../Content.ts"
import type { LLMError } from "../LLMError.ts"
import type { LLMRequest } from "../LLMRequest.ts"
import type { Message } from "../Message.ts"
import { isRecord, JsonObject } from "../Options.ts"
import * as Shared from "../ProviderShared.ts"
import type { ToolDefinition } from "../Tool.ts"
import { modelCompatibility, projectNode } from "../toolSchema/ToolSchemaProjection.ts"
import { present } from "./present.ts"

export const LABEL = "Gemini"

const thoughtSignature = Schema.optional(Schema.String)

const Text = Schema.Struct({ text: Schema.String, thought: Schema.optional(Schema.Boolean), thoughtSignature })
const InlineData = Schema.Struct({ inlineData: Schema.Struct({ mimeType: Schema.String, data: Schema.String }) })
const FunctionCall = Schema.Struct({
  functionCall: Schema.Struct({ name: Schema.String, args: Schema.Unknown }),
  thoughtSignature,
})
const FunctionResponse = Schema.Struct({
  functionResponse: Schema.Struct({ name: Schema.String, response: Schema.Unknown }),
})

const Part = Schema.Union([Text, InlineData, FunctionCall, FunctionResponse])
type Part = typeof Part.Type

const Content = Schema.Struct({ role: Schema.Literals(["user", "model"]), parts: Schema.Array(Part) })
type Content = typeof Content.Type

const FunctionDeclaration = Schema.Struct({
  name: Schema.String,
  description: Schema.String,
  parameters: Schema.optional(JsonObject),
})

const FunctionCalling = Schema.Struct({
  mode: Schema.Literals(["AUTO", "NONE", "ANY"]),
  allowedFunctionNames: Schema.optional(Schema.Array(Schema.String)),
})
type FunctionCalling = typeof FunctionCalling.Type

const optionalNumber = Schema.optional(Schema.Finite)

const GenerationConfig = Schema.Struct({
  maxOutputTokens: optionalNumber,
  temperature: optionalNumber,
  topP: optionalNumber,
  topK: optionalNumber,
  stopSequences: Schema.optional(Schema.Array(Schema.String)),
  thinkingConfig: Schema.optional(
    Schema.Struct({
      thinkingBudget: optionalNumber,
      thinkingLevel: Schema.optional(Schema.String),
      includeThoughts: Schema.optional(Schema.Boolean),
    }),
  ),
})

export const Body = Schema.Struct({
  contents: Schema.Array(Content),
  systemInstruction: Schema.optional(Schema.Struct({ parts: Schema.Array(Schema.Struct({ text: Schema.String })) })),
  tools: Schema.optional(Schema.Array(Schema.Struct({ functionDeclarations: Schema.Array(FunctionDeclaration) }))),
  toolConfig: Schema.optional(Schema.Struct({ functionCallingConfig: FunctionCalling })),
  generationConfig: Schema.optional(GenerationConfig),
})
export type Body = typeof Body.Type

const inlineData = ({ mime, base64 }: Shared.Media): Part => ({ inlineData: { mimeType: mime, data: base64 } })

export const lowerUserPart = Effect.fn("Gemini.lowerUserPart")(function* (part: ContentPart) {
  if (part.type === "text") return { text: part.text } satisfies Part
  if (part.type !== "media") return yield* Shared.unsupportedContent(LABEL, "user", ["text", "media"])
  return inlineData(yield* Shared.validateMedia(LABEL, part, Shared.MEDIA_MIMES))
})

/** The provider wants it back with the part that it came with. */
const sealOf = ({ providerMetadata }: Extract<ContentPart, { readonly type: "text" | "reasoning" | "tool-call" }>) => {
  const signature = providerMetadata?.["google"]?.["thoughtSignature"]
  return typeof signature === "string" ? { thoughtSignature: signature } : {}
}

const assistantParts = ["text", "reasoning", "tool-call"] as const

const lowerAssistantPart = (part: ContentPart): Effect.Effect<Part, LLMError> => {
  if (part.type === "text") return Effect.succeed({ text: part.text, ...sealOf(part) })
  if (part.type === "reasoning") return Effect.succeed({ text: part.text, thought: true, ...sealOf(part) })
  return part.type === "tool-call"
    ? Effect.succeed({ functionCall: { name: part.name, args: part.input }, ...sealOf(part) })
    : Effect.fail(Shared.unsupportedContent(LABEL, "assistant", assistantParts))
}

const responseOf = (name: string, content: string): Part => ({
  functionResponse: { name, response: { name, content } },
})

const lowerToolResult = Effect.fnUntraced(function* (part: ToolResultPart) {
  const { name, result } = part
  if (result.type !== "content") return [responseOf(name, Shared.toolResultText(part))]
  const texts = result.value.flatMap((item) => (item.type === "text" ? [item.text] : []))
  const files = result.value.flatMap((item) => (item.type === "file" ? [item] : []))
  const media = yield* Effect.forEach(files, (file) => Shared.validateToolFile(LABEL, file, Shared.MEDIA_MIMES))
  return [responseOf(name, texts.join("\n")), ...media.map(inlineData)]
})

const lowerToolPart = (part: ContentPart): Effect.Effect<ReadonlyArray<Part>, LLMError> =>
  part.type === "tool-result"
    ? lowerToolResult(part)
    : Effect.fail(Shared.unsupportedContent(LABEL, "tool", ["tool-result"]))

const lowerMessage = ({ role, content }: Message): Effect.Effect<Content, LLMError> => {
  if (role === "assistant") {
    return Effect.map(Effect.forEach(content, lowerAssistantPart), (parts) => ({ role: "model", parts }))
  }
  return role === "tool"
    ? Effect.map(Effect.forEach(content, lowerToolPart), (parts) => ({ role: "user", parts: parts.flat() }))
    : Effect.map(Effect.forEach(content, lowerUserPart), (parts) => ({ role: "user", parts }))
}

/** News for the model joins what the user has just said, if that is the last thing. */
const withUpdate = (lowered: ReadonlyArray<Content>, text: string): ReadonlyArray<Content> => {
  const last = lowered.at(-1)
  return last?.role === "user"
    ? lowered.with(-1, { role: "user", parts: [...last.parts, { text }] })
    : [...lowered, { role: "user", parts: [{ text }] }]
}

export const lowerMessages = Effect.fn("Gemini.lowerMessages")(function* ({ messages }: LLMRequest) {
  let lowered: ReadonlyArray<Content> = []
  for (const message of messages) {
    lowered =
      message.role === "system"
        ? withUpdate(lowered, (yield* Shared.wrappedSystemUpdate(LABEL, message)).text)
        : [...lowered, yield* lowerMessage(message)]
  }
  return lowered
})

const toolChoices = {
  auto: (): FunctionCalling => ({ mode: "AUTO" }),
  none: (): FunctionCalling => ({ mode: "NONE" }),
  required: (): FunctionCalling => ({ mode: "ANY" }),
  tool: (name: string): FunctionCalling => ({ mode: "ANY", allowedFunctionNames: [name] }),
}

const lowerTool =
  ({ model }: LLMRequest) =>
  ({ name, description, inputSchema }: ToolDefinition) => {
    const parameters = projectNode(modelCompatibility(inputSchema, model.compatibility?.toolSchema))
    return { name, description, ...(parameters && { parameters }) }
  }

/** Some callers keep it under the provider's name. */
const thinkingOf = ({ providerOptions }: LLMRequest) => {
  const option = { ...providerOptions?.["google"], ...providerOptions?.["gemini"] }["thinkingConfig"]
  if (!isRecord(option)) return undefined
  const { thinkingBudget, thinkingLevel, includeThoughts } = option
  const known = present({
    thinkingBudget: typeof thinkingBudget === "number" ? thinkingBudget : undefined,
    thinkingLevel: typeof thinkingLevel === "string" ? thinkingLevel : undefined,
    includeThoughts: typeof includeThoughts === "boolean" ? includeThoughts : undefined,
  })
  return Object.keys(known).length > 0 ? known : undefined
}

const lowerGeneration = (request: LLMRequest) => {
  const { generation } = request
  const config = present({
    maxOutputTokens: generation?.maxTokens,
    temperature: generation?.temperature,
    topP: generation?.topP,
    topK: generation?.topK,
    stopSequences: generation?.stop,
    thinkingConfig: thinkingOf(request),
  })
  return Object.keys(config).length > 0 ? config : undefined
}

const lowerTools = Effect.fnUntraced(function* (request: LLMRequest) {
  const { tools, toolChoice } = request
  if (tools.length === 0 || toolChoice?.type === "none") return {}
  const calling = toolChoice && (yield* Shared.matchToolChoice(LABEL, toolChoice, toolChoices))
  return {
    tools: [{ functionDeclarations: tools.map(lowerTool(request)) }],
    ...(calling && { toolConfig: { functionCallingConfig: calling } }),
  }
})

export const fromRequest = Effect.fn("Gemini.fromRequest")(function* (request: LLMRequest) {
  const { system } = request
  return {
    contents: yield* lowerMessages(request),
    ...(system.length > 0 && { systemInstruction: { parts: [{ text: Shared.joinText(system) }] } }),
    ...(yield* lowerTools(request)),
    ...present({ generationConfig: lowerGeneration(request) }),
  } satisfies Body
})
