import { pathToFileURL } from "node:url"
import { Effect, Schema } from "effect"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import { PositiveInt } from "../foundation/wholeNumbers.ts"
import * as LSP from "../lsp/LSP.ts"
import { text } from "../prompt/text.ts"
import { locate } from "./locate.ts"
import { Refusal } from "./Refusal.ts"
import { statIfPresent } from "./statIfPresent.ts"
import * as Tool from "./Tool.ts"

interface Question extends LSP.Place {
  readonly query: string
}

type Ask = (servers: LSP.Interface, question: Question) => Effect.Effect<ReadonlyArray<unknown>>

const operations = {
  goToDefinition: (servers, place) => servers.definition(place),
  findReferences: (servers, place) => servers.references(place),
  hover: (servers, place) => servers.hover(place),
  documentSymbol: (servers, { file }) => servers.documentSymbol(pathToFileURL(file).href),
  workspaceSymbol: (servers, { query }) => servers.workspaceSymbol(query),
  goToImplementation: (servers, place) => servers.implementation(place),
  prepareCallHierarchy: (servers, place) => servers.prepareCallHierarchy(place),
  incomingCalls: (servers, place) => servers.incomingCalls(place),
  outgoingCalls: (servers, place) => servers.outgoingCalls(place),
} satisfies Readonly<Record<string, Ask>>

type Operation = keyof typeof operations

const names = Object.keys(operations) as ReadonlyArray<Operation>

const parameters = Schema.Struct({
  operation: Schema.Literals(names).annotate({ description: "The LSP operation to perform" }),
  filePath: Schema.String.annotate({ description: "The absolute or relative path to the file" }),
  line: PositiveInt.annotate({ description: "The line number (1-based, as shown in editors)" }),
  character: PositiveInt.annotate({ description: "The character offset (1-based, as shown in editors)" }),
  query: Schema.optional(Schema.String).annotate({
    description: "Search query for workspaceSymbol. Empty string requests all symbols.",
  }),
})

/** What the operation is about, for people and for those who are asked for permission. */
const subjectOf = (args: typeof parameters.Type, path: string, title: string) => {
  const { operation, line, character } = args
  if (operation === "workspaceSymbol") return { title: operation, metadata: { operation } }
  if (operation === "documentSymbol") return { title: `${operation} ${title}`, metadata: { operation, filePath: path } }
  return {
    title: `${operation} ${title}:${line}:${character}`,
    metadata: { operation, filePath: path, line, character },
  }
}

export const LspTool = Tool.define(
  "lsp",
  Effect.gen(function* () {
    const servers = yield* LSP.Service
    const files = yield* FSUtil.Service

    return Tool.info({
      description: text("tools/lsp"),
      parameters,
      execute: Effect.fn("LspTool.execute")(function* (args, context) {
        const { operation, line, character, query = "" } = args
        const file = yield* locate(args.filePath)
        const { title, metadata } = subjectOf(args, file.path, file.title)
        yield* Tool.assertExternalDirectory(context, file.path)
        yield* context.ask({ permission: "lsp", patterns: ["*"], always: ["*"], metadata })
        if (!(yield* statIfPresent(files, file.path)))
          return yield* new Refusal({ message: `File not found: ${file.path}` })
        if (!(yield* servers.hasClients(file.path)))
          return yield* new Refusal({ message: "No LSP server available for this file type." })

        yield* servers.touchFile(file.path, "document")
        const place = { file: file.path, line: line - 1, character: character - 1 }
        const result = yield* operations[operation](servers, { ...place, query })
        const output = result.length > 0 ? JSON.stringify(result, null, 2) : `No results found for ${operation}`
        return { title, output, metadata: { result } }
      }),
    })
  }),
)
