/** Puts a resource of a server into a message: its texts, and the files that models read. */
import { Effect, Predicate } from "effect"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import type { FilePartInput, ResourceSource } from "../../session/record/FilePart.ts"
import type * as MCP from "../../mcp/MCP.ts"
import type { PartInput } from "../PromptInput.ts"
import { attachmentOf, omission, textIn } from "../tools/mcpResourceContent.ts"
import { note } from "./note.ts"

const partsOf = (item: object, { mime: expected, filename }: FilePartInput, requested: string): Array<PartInput> => {
  const text = textIn(item, "text")
  if (text) return [note(text)]
  const blob = textIn(item, "blob")
  if (!blob) return []
  const mime = textIn(item, "mimeType") ?? expected
  const file = { blob, mime, uri: textIn(item, "uri") ?? filename ?? requested }
  const reason = omission(file)
  return reason ? [note(reason)] : [note(`[Binary MCP resource attached: ${file.uri} (${mime})]`), attachmentOf(file)]
}

export const resourceParts = Effect.fnUntraced(function* (
  servers: MCP.Interface,
  part: FilePartInput,
  { clientName, uri }: ResourceSource,
) {
  const { filename = uri, mime } = part
  yield* Effect.logInfo("mcp resource", { clientName, uri, mime })
  const call = note(`Reading MCP resource: ${filename} (${uri})`)
  const read = servers.readResource(clientName, uri).pipe(
    Effect.map((resource) => ({ resource })),
    Effect.catchDefect((error) =>
      Effect.as(Effect.logError("failed to read MCP resource", { error, clientName, uri }), {
        failure: errorMessage(error),
      }),
    ),
  )
  const outcome = yield* read
  if ("failure" in outcome) return [call, note(`Failed to read MCP resource ${filename}: ${outcome.failure}`)]
  if (!outcome.resource) return yield* Effect.die(new Error(`Resource not found: ${clientName}/${uri}`))
  const { contents } = outcome.resource
  const items = (Array.isArray(contents) ? contents : [contents]).filter(Predicate.isObject)
  return [call, ...items.flatMap((item) => partsOf(item, part, uri))]
})
