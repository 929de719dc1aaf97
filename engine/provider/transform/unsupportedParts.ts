/** Replaces pictures and documents that a model can't read by a text that says so. Providers refuse the whole request. */
import type * as ProviderV1 from "../ProviderV1.ts"
import { type Messages, mapParts, type Part } from "./Message.ts"

type Model = Pick<ProviderV1.Model, "api" | "capabilities">
type Modality = keyof ProviderV1.Modalities

export const mimeToModality = (mime: string): Modality | undefined => {
  const type = mime.toLowerCase()
  if (type === "application/pdf") return "pdf"
  return (["image", "audio", "video"] as const).find((kind) => type === kind || type.startsWith(`${kind}/`))
}

/** The SDK wraps what it passes on: `{ type: "data", data }` or `{ type: "url", url }`. */
const contentOf = ({ image, data }: Part): unknown => {
  const content = image ?? data
  if (typeof content !== "object" || content === null || !("type" in content)) return content
  return "data" in content ? content.data : "url" in content ? content.url : content
}

const isEmptyImage = (part: Part, mime: string) => {
  if (mimeToModality(mime) !== "image") return false
  const content = contentOf(part)
  if (content instanceof Uint8Array) return content.byteLength === 0
  return typeof content === "string" || content instanceof URL
    ? /^(?:data:[^;]+;base64,)?$/.test(String(content))
    : false
}

const mimeOf = (part: Part): string => {
  const [, mime] = /^data:([^;,]+)/.exec(String(part["image"] ?? "")) ?? []
  return mime ?? String(part["mediaType"] ?? (part.type === "image" ? "image" : ""))
}

const asText = (text: string): Part => ({ type: "text", text })

/** These client packages fail the whole request for any other file that comes with it, whatever the model can read. */
const sendsImagesOnly = ["@ai-sdk/xai", "@ai-sdk/groq", "@ai-sdk/perplexity", "@ai-sdk/alibaba"]

const canRead = ({ api, capabilities }: Model, modality: Modality) =>
  capabilities.input[modality] && (modality === "image" || !sendsImagesOnly.includes(api.npm))

const replacePart = (model: Model, part: Part): Part => {
  if (part.type !== "image" && part.type !== "file") return part
  const mime = mimeOf(part)
  if (isEmptyImage(part, mime)) return asText("ERROR: Image file is empty or corrupted. Please provide a valid image.")
  const modality = mimeToModality(mime)
  if (!modality || canRead(model, modality)) return part
  const name = part.type === "file" && part["filename"] ? `"${String(part["filename"])}"` : modality
  return asText(`ERROR: Cannot read ${name} (this model does not support ${modality} input). Inform the user.`)
}

export const unsupportedParts = (messages: Messages, model: Model): Messages =>
  messages.map((message) => (message.role === "user" ? mapParts(message, (part) => replacePart(model, part)) : message))
