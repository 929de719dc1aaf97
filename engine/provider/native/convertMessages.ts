/** A conversation as the model SDK writes it, in the form of the engine's own client. */
import { CacheHint } from "../../llm/CachePolicy.ts"
import type { ContentPart, ProviderMetadata, SystemPart } from "../../llm/Content.ts"
import { Message } from "../../llm/Message.ts"
import { IMAGE_MIMES } from "../../llm/media.ts"
import { isRecord } from "../../llm/Options.ts"
import type { ToolContent, ToolResultValue } from "../../llm/ToolOutput.ts"
import type * as Sdk from "../transform/Message.ts"

type Fields = Readonly<Record<string, unknown>>

const text = (value: unknown) => (typeof value === "string" ? value : "")

const recordsIn = (value: unknown): ProviderMetadata | undefined => {
  const entries = Object.entries(isRecord(value) ? value : {}).filter((entry): entry is [string, Fields] =>
    isRecord(entry[1]),
  )
  return entries.length > 0 ? Object.fromEntries(entries) : undefined
}

const metadataOf = (part: Fields) => {
  const providerMetadata = recordsIn(part["providerMetadata"]) ?? recordsIn(part["providerOptions"])
  return providerMetadata ? { providerMetadata } : {}
}

const HOUR = 3600

/** The mark that asks the provider to keep the prompt up to here. */
const cacheOf = ({ providerOptions }: Pick<Sdk.Message, "providerOptions">) => {
  const mark = recordsIn(providerOptions)?.["anthropic"]?.["cacheControl"]
  if (!isRecord(mark)) return {}
  return { cache: new CacheHint({ type: "ephemeral", ...(mark["ttl"] === "1h" && { ttlSeconds: HOUR }) }) }
}

/** The SDK wraps what it passes on. */
const dataOf = (value: unknown): unknown => (isRecord(value) && value["type"] === "data" ? value["data"] : value)

const executedBy = ({ providerExecuted }: Fields) => (typeof providerExecuted === "boolean" ? { providerExecuted } : {})

const fileContent = (item: Fields): ReadonlyArray<ToolContent> => {
  const data = dataOf(item["data"])
  const mime = text(item["mediaType"])
  const base64 = data instanceof Uint8Array ? Buffer.from(data).toString("base64") : text(data)
  const name = item["filename"]
  const uri = base64.startsWith("data:") ? base64 : `data:${mime};base64,${base64}`
  return [{ type: "file", uri, mime, ...(typeof name === "string" && { name }) }]
}

const contentOf = (value: unknown): ReadonlyArray<ToolContent> =>
  (Array.isArray(value) ? value : []).filter(isRecord).flatMap((item): ReadonlyArray<ToolContent> => {
    if (item["type"] === "text") return [{ type: "text", text: text(item["text"]) }]
    return "data" in item ? fileContent(item) : []
  })

const resultOf = (output: unknown): ToolResultValue => {
  if (!isRecord(output)) return { type: "json", value: output }
  const { type, value = output, reason } = output
  if (type === "content") return { type, value: contentOf(value) }
  if (type === "execution-denied") return { type: "error", value: text(reason) || "Tool call execution denied." }
  if (type === "error-text" || type === "error-json") return { type: "error", value }
  return { type: type === "text" ? "text" : "json", value }
}

const refuse = (what: string): never => {
  throw new Error(`Native LLM request adapter ${what}`)
}

const converters: Readonly<Record<string, (part: Fields) => ContentPart>> = {
  text: (part) => ({ type: "text", text: text(part["text"]), ...metadataOf(part), ...cacheOf(part) }),
  file: (part) => {
    const data = dataOf(part["data"])
    if (typeof data !== "string" && !(data instanceof Uint8Array)) {
      return refuse("only supports file parts with string or Uint8Array data")
    }
    const { mediaType, filename } = part
    return {
      type: "media",
      mediaType: text(mediaType) || "application/octet-stream",
      data,
      ...(typeof filename === "string" && { filename }),
    }
  },
  reasoning: (part) => ({ type: "reasoning", text: text(part["text"]), ...metadataOf(part) }),
  "tool-call": (part) => ({
    type: "tool-call",
    id: text(part["toolCallId"]),
    name: text(part["toolName"]),
    input: part["input"],
    ...executedBy(part),
    ...metadataOf(part),
  }),
  "tool-result": (part) => ({
    type: "tool-result",
    id: text(part["toolCallId"]),
    name: text(part["toolName"]),
    result: resultOf(part["output"]),
    ...executedBy(part),
    ...metadataOf(part),
    ...cacheOf(part),
  }),
}

const convertPart = (part: unknown): ContentPart => {
  if (!isRecord(part)) return refuse("only supports object content parts")
  const type = String(part["type"])
  return (converters[type] ?? (() => refuse(`does not support ${type} content parts`)))(part)
}

const canHoldMark = ({ type }: ContentPart) => type === "text" || type === "tool-result"

/** A mark on the whole message stands behind its last part. */
const withMark = (content: ReadonlyArray<ContentPart>, mark: ReturnType<typeof cacheOf>) => {
  const last = content.findLastIndex(canHoldMark)
  return mark.cache && last >= 0 ? content.with(last, { ...content[last]!, ...mark } as ContentPart) : content
}

/** Some providers want back what only the message as a whole knows. */
const nativeOf = ({ providerOptions }: Sdk.Message) =>
  isRecord(providerOptions) ? { native: { ...providerOptions, providerOptions } } : {}

const convertMessage = (message: Sdk.Message): Message => {
  const { role, content } = message
  const parts = typeof content === "string" ? [Message.text(content)] : content.map(convertPart)
  return Message.make({ role, content: withMark(parts, cacheOf(message)), ...nativeOf(message) })
}

export interface Conversation {
  readonly system: ReadonlyArray<SystemPart>
  readonly messages: ReadonlyArray<Message>
}

const isSystem = ({ role }: Sdk.Message) => role === "system"

export const convertMessages = (given: Sdk.Messages): Conversation => ({
  system: given
    .filter(isSystem)
    .map((message) => ({ type: "text", text: text(message.content), ...cacheOf(message) }) as const),
  messages: given.filter((message) => !isSystem(message)).map(convertMessage),
})

/** Chat completions put the texts of a message together as they are, and the user's words would run into each other. */
export const withLines = (message: Message): Message => {
  if (message.role !== "user") return message
  const content = message.content.map((part, index) =>
    index > 0 && part.type === "text" ? { ...part, text: `\n${part.text}` } : part,
  )
  return new Message({ ...message, content })
}

const filesIn = (value: unknown): ReadonlyArray<Fields> => {
  if (!Array.isArray(value)) return []
  return value.filter(isRecord).flatMap((part) => {
    const output = part["output"]
    if (isRecord(output)) return filesIn(output["value"])
    return "mediaType" in part ? [part] : []
  })
}

const isPicture = (file: Fields) => {
  const data = dataOf(file["data"])
  const isLink = typeof data === "string" && /^https?:/.test(data)
  const isData = typeof data === "string" || data instanceof Uint8Array
  return isData && !isLink && (IMAGE_MIMES as ReadonlyArray<string>).includes(text(file["mediaType"]))
}

/** Only pictures travel with the engine's own client, and only with their content. */
export const hasOnlyPictures = (messages: Sdk.Messages): boolean =>
  messages.flatMap(({ content }) => filesIn(content)).every(isPicture)
