/** What the engine keeps when a server's tool has answered. */
import { Predicate } from "effect"
import type { CallResult } from "../../mcp/MCP.ts"
import type { Attachment } from "../../tool/Tool.ts"
import { attachmentOf, omission, textIn } from "./mcpResourceContent.ts"

/**
 * What one item adds to the answer. Both lists may be empty, and serverToolResult joins them
 * across items in order.
 */
interface Piece {
  readonly texts: ReadonlyArray<string>
  readonly attachments: ReadonlyArray<Attachment>
}

type Item = CallResult["content"][number]

const nothing: Piece = { texts: [], attachments: [] }

/**
 * Unlike the reading of resources, text and blob both count here: an item with the text "Hi" and
 * an SVG blob gives two texts, "Hi" and the reason for the omission, and no attachment.
 */
const resource = ({ resource: content }: Item): Piece => {
  if (!Predicate.isObject(content)) return nothing
  const text = textIn(content, "text")
  const texts = text === undefined ? [] : [text]
  const blob = textIn(content, "blob")
  if (blob === undefined) return { texts, attachments: [] }
  // This fallback isn't a supported type, so a blob without a type ends as a text that says why it
  // was left out.
  const mime = textIn(content, "mimeType") ?? "application/octet-stream"
  const file = { uri: textIn(content, "uri") ?? "", mime, blob }
  const reason = omission(file)
  return reason ? { texts: [...texts, reason], attachments: [] } : { texts, attachments: [attachmentOf(file)] }
}

/** Items of other kinds say nothing to a model. */
const pieces: Readonly<Record<string, (item: Item) => Piece>> = {
  // An item without text still adds an empty string, which takes its place in the joined text.
  text: (item) => ({ texts: [textIn(item, "text") ?? ""], attachments: [] }),
  image: (item) => {
    const mime = textIn(item, "mimeType") ?? ""
    return {
      texts: [],
      attachments: [{ type: "file", mime, url: `data:${mime};base64,${textIn(item, "data") ?? ""}` }],
    }
  },
  resource,
  // Models can read it with the tool for resources.
  resource_link: (item) => ({
    texts: [`${textIn(item, "name") ?? ""}: ${textIn(item, "uri") ?? ""}`],
    attachments: [],
  }),
}

export const serverToolResult = ({ content }: CallResult) => {
  // The type comes from the server, so only own keys count; "toString" would otherwise find an
  // inherited function. An unknown kind adds nothing, and the items around it are kept.
  const found = content.map((item) => (Object.hasOwn(pieces, item.type) ? pieces[item.type]!(item) : nothing))
  return {
    text: found.flatMap(({ texts }) => texts).join("\n\n"),
    attachments: found.flatMap(({ attachments }) => attachments),
  }
}
