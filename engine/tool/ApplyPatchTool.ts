import { relative } from "node:path"
import { Effect } from "effect"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LSP from "../lsp/LSP.ts"
import { text } from "../prompt/text.ts"
import * as FileChanges from "./edit/FileChanges.ts"
import { inThisFile, reportErrors } from "./edit/reportErrors.ts"
import { subjectsOf } from "./locate.ts"
import * as Patch from "./patch/Patch.ts"
import { type FileChange, pathsOf, prepareChanges, unverified } from "./patch/prepareChanges.ts"
import { Refusal } from "./Refusal.ts"
import * as Tool from "./Tool.ts"

const isEmptyPatch = (patchText: string) =>
  patchText.replace(/\r\n?/g, "\n").trim() === "*** Begin Patch\n*** End Patch"

const hunksOf = Effect.fnUntraced(function* (patchText: string) {
  if (patchText === "") return yield* new Refusal({ message: "patchText is required" })
  const { hunks } = yield* Effect.fromResult(Patch.parsePatch(patchText)).pipe(
    Effect.mapError(({ message }) => unverified(`Error: ${message}`)),
  )
  if (hunks.length > 0) return hunks
  return yield* isEmptyPatch(patchText)
    ? new Refusal({ message: "patch rejected: empty patch" })
    : unverified("no hunks found")
})

/** How the session's pages show a change. */
const entryOf =
  (nameOf: (path: string) => string) =>
  ({ filePath, type, movePath, additions, deletions, diff }: FileChange) => ({
    filePath,
    relativePath: nameOf(movePath ?? filePath),
    type,
    patch: diff,
    additions,
    deletions,
    ...(movePath !== undefined && { movePath }),
  })

const letters = { add: "A", update: "M", move: "M", delete: "D" } as const

export const ApplyPatchTool = Tool.define(
  "apply_patch",
  Effect.gen(function* () {
    const changes = yield* FileChanges.Service
    const servers = yield* LSP.Service

    const make = Effect.fnUntraced(function* (steps: ReadonlyArray<FileChanges.Change>) {
      yield* changes.commit(steps)
      // A later section may have taken the file away again.
      const last = new Map(steps.map((step) => [step.path, step]))
      for (const { path, after } of last.values()) if (after) yield* changes.finish(path, after)
      for (const { path, before, after } of steps)
        yield* changes.announce(path, after ? (before ? "change" : "add") : "unlink")
      return [...last.values()].filter(({ after }) => after).map(({ path }) => path)
    })

    const findErrors = Effect.fnUntraced(function* (written: ReadonlyArray<string>) {
      const touch = (path: string) => servers.touchFile(path, "document")
      yield* Effect.forEach(written, touch, { concurrency: "unbounded", discard: true })
      const diagnostics = yield* servers.diagnostics()
      const reports = written.map((path) => reportErrors(inThisFile, path, diagnostics[FSUtil.normalizePath(path)]))
      return { diagnostics, errors: reports.join("") }
    })

    return Tool.info({
      description: text("tools/apply_patch"),
      parameters: Patch.PatchSchema,
      execute: Effect.fn("ApplyPatchTool.execute")(function* ({ patchText }, context) {
        const hunks = yield* hunksOf(patchText)
        const instance = yield* InstanceState.context
        const { directory, worktree } = instance
        const nameOf = (path: string) => relative(worktree, path).replaceAll("\\", "/")

        const patch = Effect.gen(function* () {
          const prepared = yield* prepareChanges(changes, context, hunks, directory)
          const files = prepared.map(entryOf(nameOf))
          const diff = prepared.map((change) => `${change.diff}\n`).join("")
          const patterns = prepared.flatMap(({ filePath, movePath }) =>
            [filePath, ...(movePath === undefined ? [] : [movePath])].flatMap((path) => subjectsOf(path, instance)),
          )
          const filepath = prepared.map((change) => nameOf(change.filePath)).join(", ")
          yield* context.ask({ permission: "edit", patterns, always: ["*"], metadata: { filepath, diff, files } })
          const written = yield* make(prepared.flatMap(({ steps }) => steps))
          return { files, diff, written }
        })
        const { files, diff, written } = yield* changes.inTurn(pathsOf(hunks, directory))(patch)

        const { diagnostics, errors } = yield* findErrors(written)
        const summary = files.map(({ type, relativePath }) => `${letters[type]} ${relativePath}`).join("\n")
        return {
          title: summary,
          output: `Success. Updated the following files:\n${summary}${errors}`,
          metadata: { diff, files, diagnostics },
        }
      }),
    })
  }),
)
