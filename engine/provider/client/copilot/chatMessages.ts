/**
 * A conversation as GitHub Copilot wants it. Its reasoning comes with an opaque token and goes back with it, whoever's model
 * it is.
 */
import type { LanguageModelV4FilePart, LanguageModelV4Message, LanguageModelV4Prompt } from "@ai-sdk/provider"
import { UnsupportedFunctionalityError } from "@ai-sdk/provider"
import { convertToBase64 } from "@ai-sdk/provider-utils"

interface Owner {
  readonly providerOptions?: Readonly<Record<string, Readonly<Record<string, unknown>>>> | undefined
}

export type ChatMessage = Readonly<Record<string, unknown>>

type Of<Role> = Extract<LanguageModelV4Message, { readonly role: Role }>
type Output = Extract<Of<"tool">["content"][number], { readonly type: "tool-result" }>["output"]

/** Only marks are for the message itself. Other entries, such as identifiers of parts, are the engine's own notes. */
const metadataOf = ({ providerOptions }: Owner) => {
  const mark = providerOptions?.["copilot"]?.["copilot_cache_control"]
  return mark === undefined ? {} : { copilot_cache_control: mark }
}

const addressOf = ({ data, mediaType }: LanguageModelV4FilePart): string => {
  if (data.type === "url") return data.url.toString()
  if (data.type !== "data") throw new UnsupportedFunctionalityError({ functionality: `file data of type ${data.type}` })
  const type = ["image", "image/*"].includes(mediaType) ? "image/jpeg" : mediaType
  return `data:${type};base64,${convertToBase64(data.data)}`
}

const itemOf = (part: Of<"user">["content"][number]) => {
  if (part.type === "text") return { type: "text", text: part.text, ...metadataOf(part) }
  if (!/^image(\/|$)/.test(part.mediaType))
    throw new UnsupportedFunctionalityError({ functionality: `file part media type ${part.mediaType}` })
  return { type: "image_url", image_url: { url: addressOf(part) }, ...metadataOf(part) }
}

const ofUser = (message: Of<"user">): ChatMessage => {
  const [first, ...others] = message.content
  if (first?.type === "text" && others.length === 0) return { role: "user", content: first.text, ...metadataOf(first) }
  return { role: "user", content: message.content.map(itemOf), ...metadataOf(message) }
}

const ofAssistant = (message: Of<"assistant">): ChatMessage => {
  const { content } = message
  const text = content.map((part) => (part.type === "text" ? part.text : "")).join("")
  const reasoning = content.findLast((part) => part.type === "reasoning" && part.text !== "")
  const opaque = content.map(({ providerOptions }) => providerOptions?.["copilot"]?.["reasoningOpaque"]).find(Boolean)
  const calls = content
    .filter((part) => part.type === "tool-call")
    .map((call) => ({
      id: call.toolCallId,
      type: "function",
      function: { name: call.toolName, arguments: JSON.stringify(call.input) },
      ...metadataOf(call),
    }))
  return {
    role: "assistant",
    content: text || null,
    ...(calls.length > 0 && { tool_calls: calls }),
    ...(opaque !== undefined && { reasoning_opaque: opaque }),
    ...(opaque !== undefined && reasoning?.type === "reasoning" && { reasoning_text: reasoning.text }),
    ...metadataOf(message),
  }
}

const textOf = (output: Output): string => {
  switch (output.type) {
    case "text":
    case "error-text":
      return output.value
    case "execution-denied":
      return output.reason ?? "Tool execution denied."
    default:
      return JSON.stringify(output.value)
  }
}

const ofTool = ({ content }: Of<"tool">): ReadonlyArray<ChatMessage> =>
  content
    .filter((part) => part.type === "tool-result")
    .map((result) => ({
      role: "tool",
      tool_call_id: result.toolCallId,
      content: textOf(result.output),
      ...metadataOf(result),
    }))

export const convertToOpenAICompatibleChatMessages = (prompt: LanguageModelV4Prompt): ReadonlyArray<ChatMessage> =>
  prompt.flatMap((message) => {
    switch (message.role) {
      case "system":
        return [{ role: "system", content: message.content, ...metadataOf(message) }]
      case "user":
        return [ofUser(message)]
      case "assistant":
        return [ofAssistant(message)]
      case "tool":
        return ofTool(message)
      default:
        throw new Error(`Unsupported role: ${(message as { readonly role: string }).role}`)
    }
  })
