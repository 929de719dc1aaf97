/** What a model gets of a resource that a server sent: texts, files that models read, and a word on everything else. */
import { Predicate } from "effect"
import type { Attachment } from "../../tool/Tool.ts"

/**
 * Compared with the decoded size, not with the length of the base64 text, which is a third longer.
 * A file of exactly this size still passes.
 */
export const MAX_MCP_RESOURCE_BLOB_BYTES = 10 * 1024 * 1024

export const SUPPORTED_MCP_RESOURCE_ATTACHMENT_MIMES: ReadonlyArray<string> = [
  "application/pdf",
  "image/gif",
  "image/jpeg",
  "image/png",
  "image/webp",
]

/** How many bytes the text stands for. */
export const base64Size = (text: string): number => {
  // Line breaks and spaces inside base64 carry no data and would make the file look larger than it
  // is.
  const letters = text.replace(/\s/g, "")
  const padding = letters.endsWith("==") ? 2 : letters.endsWith("=") ? 1 : 0
  // Four letters hold three bytes, and each padding sign takes one off: "QUI=" gives 3 - 1 = 2.
  // Without the lower bound, a text of padding alone, such as "==", would give -1.
  return Math.max(0, Math.floor((letters.length * 3) / 4) - padding)
}

/**
 * Rounds up, so 1025 bytes read as 2 KB, and a file slightly over the limit never reads as being
 * exactly at it.
 */
export const formatBytes = (size: number): string => {
  if (size < 1024) return `${size} B`
  return size < 1024 * 1024 ? `${Math.ceil(size / 1024)} KB` : `${Math.ceil(size / (1024 * 1024))} MB`
}

interface Blob {
  readonly uri: string
  readonly mime: string
  readonly blob: string
}

/** Says why a file can't go to a model. */
export const omission = ({ uri, mime, blob }: Blob): string | undefined => {
  const size = base64Size(blob)
  const omitted = `Binary MCP resource omitted: ${uri} (${mime}, ${formatBytes(size)})`
  // The type is checked before the size, so a file that fails both is reported for its type.
  if (!SUPPORTED_MCP_RESOURCE_ATTACHMENT_MIMES.includes(mime)) return `[${omitted} is not a supported attachment type]`
  return size > MAX_MCP_RESOURCE_BLOB_BYTES
    ? `[${omitted} exceeds ${formatBytes(MAX_MCP_RESOURCE_BLOB_BYTES)}]`
    : undefined
}

export const attachmentOf = ({ uri, mime, blob }: Blob): Attachment => ({
  type: "file",
  mime,
  url: `data:${mime};base64,${blob}`,
  filename: uri,
})

interface Shown {
  readonly text: string
  readonly attachment?: Attachment
}

/**
 * A server can send a field of any type; what isn't a string counts as absent.
 */
export const textIn = (item: object, field: string): string | undefined => {
  const value = (item as Readonly<Record<string, unknown>>)[field]
  return typeof value === "string" ? value : undefined
}

/**
 * Makes one block of one item. Text wins over a blob, and an item without its own address gets the
 * requested one. A blob without a type becomes application/octet-stream, which isn't among the
 * supported types, so omission turns it down.
 */
const shown = (item: object, requested: string): Shown => {
  const uri = textIn(item, "uri") ?? requested
  const mime = textIn(item, "mimeType") ?? "application/octet-stream"
  const text = textIn(item, "text")
  if (text !== undefined) return { text: `Resource: ${uri}\nMIME: ${mime}\n${text}` }
  const blob = textIn(item, "blob")
  if (blob === undefined) return { text: `[MCP resource content without text or blob: ${uri}]` }
  const file = { uri, mime, blob }
  const reason = omission(file)
  return reason
    ? { text: reason }
    : { text: `[Binary MCP resource attached: ${uri} (${mime})]`, attachment: attachmentOf(file) }
}

export interface ResourceContent {
  readonly contents: number
  readonly attachments: ReadonlyArray<Attachment>
  readonly text: string
}

export const formatMcpResourceContent = (
  server: string,
  uri: string,
  { contents }: { readonly contents: unknown },
): ResourceContent => {
  // A single object outside a list counts as a list of one. Missing contents become a list with
  // undefined in it, which the filter empties, and the text then says that nothing was returned.
  const items = (Array.isArray(contents) ? contents : [contents]).filter(Predicate.isObject)
  const blocks = items.map((item) => shown(item, uri))
  return {
    contents: items.length,
    attachments: blocks.flatMap(({ attachment }) => (attachment ? [attachment] : [])),
    text:
      blocks.length > 0
        ? blocks.map(({ text }) => text).join("\n\n")
        : `MCP resource ${uri} from ${server} returned no contents.`,
  }
}
