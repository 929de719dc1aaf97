import { Effect, Schema } from "effect"
import { splitBom } from "../file/FileMutation.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as LSP from "../lsp/LSP.ts"
import { text } from "../prompt/text.ts"
import { changeFile } from "./edit/changeFile.ts"
import { compareTexts } from "./edit/compareTexts.ts"
import * as FileChanges from "./edit/FileChanges.ts"
import { normalizeLineEndings } from "./edit/lineEndings.ts"
import { refusals, replace } from "./edit/replace.ts"
import { inThisFile, reportErrors } from "./edit/reportErrors.ts"
import { locate } from "./locate.ts"
import { Refusal } from "./Refusal.ts"
import * as Tool from "./Tool.ts"

const parameters = Schema.Struct({
  filePath: Schema.String.annotate({ description: "The absolute path to the file to modify" }),
  oldString: Schema.String.annotate({ description: "The text to replace" }),
  newString: Schema.String.annotate({
    description: "The text to replace it with (must be different from oldString)",
  }),
  replaceAll: Schema.optional(Schema.Boolean).annotate({
    description: "Replace all occurrences of oldString (default false)",
  }),
})

/** What the file is to hold. An empty `oldString` stands for a file that isn't there yet. */
const edited = Effect.fnUntraced(function* (
  path: string,
  before: FileChanges.Present | undefined,
  { oldString, newString, replaceAll }: typeof parameters.Type,
) {
  if (oldString === "") return before ? yield* new Refusal({ message: refusals.empty }) : splitBom(newString)
  if (!before) return yield* new Refusal({ message: `File ${path} not found` })
  const old = yield* FileChanges.textOf(path, before)
  const { text, bom } = splitBom(yield* Effect.fromResult(replace(old, oldString, newString, replaceAll)))
  return { text, bom: bom || before.bom }
})

export const EditTool = Tool.define(
  "edit",
  Effect.gen(function* () {
    const changes = yield* FileChanges.Service
    const servers = yield* LSP.Service

    const edit = Effect.fnUntraced(function* (
      context: Tool.Context,
      { path, subjects }: { readonly path: string; readonly subjects: ReadonlyArray<string> },
      args: typeof parameters.Type,
    ) {
      const before = yield* changes.read(path)
      const after = yield* edited(path, before, args)
      const old = before?.text ?? ""
      const diffTo = (now: string) => compareTexts(path, normalizeLineEndings(old), normalizeLineEndings(now)).diff
      const diff = diffTo(after.text)
      const now = yield* changeFile(changes, context, { path, subjects, before, after, diff })
      const { additions, deletions } = compareTexts(path, old, now)
      return { file: path, patch: before && now !== after.text ? diffTo(now) : diff, additions, deletions }
    })

    return Tool.info({
      description: text("tools/edit"),
      parameters,
      execute: Effect.fn("EditTool.execute")(function* (args, context) {
        if (args.filePath === "") return yield* new Refusal({ message: "filePath is required" })
        if (args.oldString === args.newString) return yield* new Refusal({ message: refusals.identical })
        const file = yield* locate(args.filePath)
        yield* Tool.assertExternalDirectory(context, file.path)
        const filediff = yield* changes.inTurn([file.path])(edit(context, file, args))

        yield* context.metadata({ metadata: { filediff, diagnostics: {} } })
        yield* servers.touchFile(file.path, "document")
        const diagnostics = yield* servers.diagnostics()
        const errors = reportErrors(inThisFile, file.path, diagnostics[FSUtil.normalizePath(file.path)])
        return {
          title: file.title,
          output: `Edit applied successfully.${errors}`,
          metadata: { diagnostics, filediff },
        }
      }),
    })
  }),
)
