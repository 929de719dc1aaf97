/** One JSON document in each file: that of the key `["session_diff", "ses_1"]` is `session_diff/ses_1.json`. */
import { join, sep } from "node:path"
import { Effect } from "effect"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { replaceFile } from "../../foundation/filesystem/replaceFile.ts"

export type Key = ReadonlyArray<string>

const extension = ".json"

/** Keys may hold what came from outside. */
export const fileOf = (folder: string, key: Key): Effect.Effect<string> => {
  const file = join(folder, ...key) + extension
  return FSUtil.contains(folder, file) ? Effect.succeed(file) : Effect.die(new Error("A storage key leads outside"))
}

/** A reader in another process, or after a crash, finds the old document or the new one. Other users find none. */
export const writeDocument = (file: string, document: unknown) =>
  replaceFile(file, JSON.stringify(document, null, 2), 0o600)

/** The keys of the documents below a prefix. */
export const keysBelow = Effect.fnUntraced(function* (folder: string, prefix: Key) {
  const files = yield* FSUtil.Service
  const found = yield* files
    .glob(`**/*${extension}`, { cwd: join(folder, ...prefix) })
    .pipe(Effect.orElseSucceed(() => []))
  return found
    .map((path): Key => [...prefix, ...path.slice(0, -extension.length).split(sep)])
    .toSorted((one, other) => one.join("/").localeCompare(other.join("/")))
})
