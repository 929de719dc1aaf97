/** What a script gets of a server's answer. Files go to the model, beside the script's result. */
import { Predicate } from "effect"
import type { CallResult } from "../../mcp/MCP.ts"
import type { Attachment } from "../Tool.ts"

type Fields = Readonly<Record<string, unknown>>

interface Piece {
  readonly text?: string
  readonly file?: Attachment
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "")

const fileOf = (mimeType: unknown, data: unknown, filename = ""): Attachment => {
  const mime = textOf(mimeType) || "application/octet-stream"
  return { type: "file", mime, url: `data:${mime};base64,${textOf(data)}`, ...(filename && { filename }) }
}

const lastSegment = (uri: string): string => uri.split(/[?#]/, 1)[0]!.replace(/\/+$/, "").split("/").at(-1)!

const resource = ({ text, mimeType, blob, uri }: Fields): Piece =>
  typeof text === "string" ? { text } : { file: fileOf(mimeType, blob, lastSegment(textOf(uri))) }

const media = ({ mimeType, data }: Fields): Piece => ({ file: fileOf(mimeType, data) })

const pieces: Readonly<Record<string, (item: Fields) => Piece>> = {
  text: ({ text }) => ({ text: textOf(text) }),
  image: media,
  audio: media,
  resource: ({ resource: content }) => (Predicate.isObject(content) ? resource(content as Fields) : {}),
  resource_link: ({ name, uri }) => ({ text: `${textOf(name)}: ${textOf(uri)}` }),
}

const attached = (files: ReadonlyArray<Attachment>): string => {
  const noun = files.every(({ mime }) => mime.startsWith("image/")) ? "image" : "file"
  return `[${files.length} ${noun}${files.length === 1 ? "" : "s"} attached to the result]`
}

export const projectMcpResult = (
  { content, structuredContent }: CallResult,
  collect: (file: Attachment) => void,
): unknown => {
  const found = content.map((item) => (Object.hasOwn(pieces, item.type) ? pieces[item.type]!(item) : {}))
  const files = found.flatMap(({ file }) => (file ? [file] : []))
  files.forEach(collect)
  if (structuredContent !== undefined && structuredContent !== null) return structuredContent
  const texts = found.flatMap(({ text }) => (text === undefined ? [] : [text]))
  if (texts.length > 0) return texts.join("\n")
  return files.length > 0 ? attached(files) : null
}
