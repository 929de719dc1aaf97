/** Patches that stand in the arguments of a command. */
import { resolve } from "node:path"
import { Effect, Result } from "effect"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { presentOf } from "../edit/FileChanges.ts"
import { Refusal } from "../Refusal.ts"
import { deriveNewContentsFromChunks } from "./deriveNewContentsFromChunks.ts"
import type { Hunk } from "./Hunk.ts"
import { parsePatch } from "./parsePatch.ts"
import { readText } from "./readText.ts"

export type MaybeApplyPatch =
  | { readonly type: "Body"; readonly args: { readonly patch: string; readonly hunks: ReadonlyArray<Hunk> } }
  | { readonly type: "PatchParseError"; readonly error: Refusal }
  | { readonly type: "NotApplyPatch" }

/** What would become of a file. */
export type ApplyPatchFileChange =
  | { readonly type: "add" | "delete"; readonly content: string }
  | {
      readonly type: "update"
      readonly unified_diff: string
      readonly move_path?: string
      readonly new_content: string
    }

export type MaybeApplyPatchVerified =
  | {
      readonly type: "Body"
      readonly action: {
        /** By absolute path. */
        readonly changes: ReadonlyMap<string, ApplyPatchFileChange>
        readonly patch: string
        readonly cwd: string
      }
    }
  | { readonly type: "CorrectnessError"; readonly error: Refusal }
  | { readonly type: "NotApplyPatch" }

const patchIn = ([program = "", ...args]: ReadonlyArray<string>): string | undefined => {
  if (args.length === 1 && ["apply_patch", "applypatch"].includes(program)) return args[0]
  if (args.length !== 2 || program !== "bash" || args[0] !== "-lc") return undefined
  return /apply_patch\s*<<['"](\w+)['"]\s*\n([\s\S]*?)\n\1/.exec(args[1]!)?.[2]
}

export const maybeParseApplyPatch = (argv: ReadonlyArray<string>): MaybeApplyPatch => {
  const patch = patchIn(argv)
  if (patch === undefined) return { type: "NotApplyPatch" }
  return Result.match(parsePatch(patch), {
    onSuccess: ({ hunks }) => ({ type: "Body", args: { patch, hunks } }),
    onFailure: (error) => ({ type: "PatchParseError", error }),
  })
}

const changeOf = Effect.fnUntraced(function* (
  hunk: Hunk,
  cwd: string,
): Effect.fn.Return<readonly [path: string, change: ApplyPatchFileChange], Refusal, FSUtil.Service> {
  const files = yield* FSUtil.Service
  const path = resolve(cwd, hunk.path)
  if (hunk.type === "add") return [path, { type: "add", content: hunk.contents }]
  if (hunk.type === "delete") {
    const bytes = yield* Effect.mapError(
      files.readFile(path),
      () => new Refusal({ message: `Failed to read file for deletion: ${path}` }),
    )
    return [path, { type: "delete", content: presentOf(bytes).text }]
  }
  const text = yield* Effect.mapError(
    readText(path),
    ({ message }) => new Refusal({ message: `Failed to read file ${path}: ${message}` }),
  )
  const derived = yield* Effect.fromResult(deriveNewContentsFromChunks(path, hunk.chunks, text))
  const target = hunk.move_path === undefined ? undefined : resolve(cwd, hunk.move_path)
  const update = { type: "update", unified_diff: derived.unified_diff, new_content: derived.content } as const
  return target === undefined ? [path, update] : [target, { ...update, move_path: target }]
})

/** The same, held against the files as they are now. */
export const maybeParseApplyPatchVerified = Effect.fn("Patch.maybeParseApplyPatchVerified")(function* (
  argv: ReadonlyArray<string>,
  cwd: string,
): Effect.fn.Return<MaybeApplyPatchVerified, never, FSUtil.Service> {
  const [only] = argv
  if (argv.length === 1 && only !== undefined && Result.isSuccess(parsePatch(only)))
    return { type: "CorrectnessError", error: new Refusal({ message: "ImplicitInvocation" }) }

  const parsed = maybeParseApplyPatch(argv)
  if (parsed.type === "NotApplyPatch") return parsed
  if (parsed.type === "PatchParseError") return { type: "CorrectnessError", error: parsed.error }
  const { patch, hunks } = parsed.args
  return yield* Effect.forEach(hunks, (hunk) => changeOf(hunk, cwd)).pipe(
    Effect.match({
      onSuccess: (changes) => ({ type: "Body" as const, action: { changes: new Map(changes), patch, cwd } }),
      onFailure: (error) => ({ type: "CorrectnessError" as const, error }),
    }),
  )
})
