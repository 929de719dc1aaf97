import { Effect, Schema } from "effect"
import { splitBom } from "../file/FileMutation.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as LSP from "../lsp/LSP.ts"
import { text } from "../prompt/text.ts"
import { changeFile } from "./edit/changeFile.ts"
import { compareTexts } from "./edit/compareTexts.ts"
import * as FileChanges from "./edit/FileChanges.ts"
import { inThisFile, reportErrors } from "./edit/reportErrors.ts"
import { locate } from "./locate.ts"
import * as Tool from "./Tool.ts"

/** A change can break files elsewhere; more of them would only drown the model. */
export const MAX_PROJECT_DIAGNOSTICS_FILES = 5

const reportAll = (path: string, diagnostics: LSP.Diagnostics) => {
  const written = FSUtil.normalizePath(path)
  let others = 0
  return Object.entries(diagnostics)
    .map(([file, issues]) => {
      if (file === written) return reportErrors(inThisFile, path, issues)
      const report =
        others < MAX_PROJECT_DIAGNOSTICS_FILES && reportErrors("LSP errors detected in other files:", file, issues)
      if (report) others++
      return report || ""
    })
    .join("")
}

export const WriteTool = Tool.define(
  "write",
  Effect.gen(function* () {
    const changes = yield* FileChanges.Service
    const servers = yield* LSP.Service

    return Tool.info({
      description: text("tools/write"),
      parameters: Schema.Struct({
        content: Schema.String.annotate({ description: "The content to write to the file" }),
        filePath: Schema.String.annotate({
          description: "The absolute path to the file to write (must be absolute, not relative)",
        }),
      }),
      execute: Effect.fn("WriteTool.execute")(function* ({ content, filePath }, context) {
        const { path, title, subjects } = yield* locate(filePath)
        yield* Tool.assertExternalDirectory(context, path)

        const write = Effect.gen(function* () {
          const before = yield* changes.read(path)
          const { text, bom } = splitBom(content)
          const after = { text, bom: bom || before?.bom === true }
          const { diff } = compareTexts(path, before?.text ?? "", text)
          yield* changeFile(changes, context, { path, subjects, before, after, diff })
          return before !== undefined
        })
        const exists = yield* changes.inTurn([path])(write)

        yield* servers.touchFile(path, "document")
        const diagnostics = yield* servers.diagnostics()
        return {
          title,
          output: `Wrote file successfully.${reportAll(path, diagnostics)}`,
          metadata: { diagnostics, filepath: path, exists },
        }
      }),
    })
  }),
)
