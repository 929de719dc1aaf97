/** Patches files without a tool around it: nobody is asked. */
import { resolve } from "node:path"
import { Effect } from "effect"
import { joinBom } from "../../file/FileMutation.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { Refusal } from "../Refusal.ts"
import { deriveNewContentsFromChunks } from "./deriveNewContentsFromChunks.ts"
import type { Hunk } from "./Hunk.ts"
import { parsePatch } from "./parsePatch.ts"
import { readText } from "./readText.ts"

const update = Effect.fnUntraced(function* ({ path, move_path: target, chunks }: Extract<Hunk, { type: "update" }>) {
  const files = yield* FSUtil.Service
  const { content, bom } = yield* Effect.fromResult(deriveNewContentsFromChunks(path, chunks, yield* readText(path)))
  yield* files.writeWithDirs(target ?? path, joinBom(content, bom))
  if (target === undefined) return yield* Effect.logInfo(`Updated file: ${path}`)
  if (resolve(target) !== resolve(path)) yield* files.remove(path)
  yield* Effect.logInfo(`Moved file: ${path} -> ${target}`)
})

/** What was done before a failure stays. */
export const applyHunksToFiles = Effect.fn("Patch.applyHunksToFiles")(function* (hunks: ReadonlyArray<Hunk>) {
  const files = yield* FSUtil.Service
  if (hunks.length === 0) return yield* new Refusal({ message: "No files were modified." })
  const done = { added: new Array<string>(), modified: new Array<string>(), deleted: new Array<string>() }
  for (const hunk of hunks) {
    if (hunk.type === "add") {
      yield* files.writeWithDirs(hunk.path, hunk.contents)
      yield* Effect.logInfo(`Added file: ${hunk.path}`)
      done.added.push(hunk.path)
    } else if (hunk.type === "delete") {
      yield* files.remove(hunk.path)
      yield* Effect.logInfo(`Deleted file: ${hunk.path}`)
      done.deleted.push(hunk.path)
    } else {
      yield* update(hunk)
      done.modified.push(hunk.move_path ?? hunk.path)
    }
  }
  return done
})

export const applyPatch = Effect.fn("Patch.applyPatch")(function* (patchText: string) {
  const { hunks } = yield* Effect.fromResult(parsePatch(patchText))
  return yield* applyHunksToFiles(hunks)
})
