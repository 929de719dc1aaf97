/**
 * Copies a git index with its time. Git looks into a file again when the file isn't older than the index, so a copy with
 * a newer time would hide a change that was made right after the original was written.
 */
import { Effect, Option } from "effect"
import type * as FSUtil from "../foundation/filesystem/FSUtil.ts"

/** Rounding may not make the copy any newer. */
const margin = 1

export const copyIndex = Effect.fnUntraced(function* (files: FSUtil.Interface, from: string, to: string) {
  const { mtime } = yield* files.stat(from)
  const time = new Date(Option.getOrElse(mtime, () => new Date(0)).getTime() - margin)
  yield* files.copyFile(from, to)
  yield* files.utimes(to, time, time)
})
