import { join } from "node:path"
import { Effect } from "effect"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"

export interface Page {
  readonly entries: ReadonlyArray<string>
  /** The number of the first entry. */
  readonly offset: number
  readonly total: number
  readonly truncated: boolean
}

/** Directories end with a slash, also those behind links. */
export const listDirectory = Effect.fn("ReadTool.list")(function* (
  files: FSUtil.Interface,
  path: string,
  limit: number,
  offset: number,
) {
  const entries = yield* files.readDirectoryEntries(path)
  const names = yield* Effect.forEach(
    entries,
    ({ name, type }) => {
      const leadsToDirectory = type === "symlink" ? files.isDir(join(path, name)) : Effect.succeed(type === "directory")
      return Effect.map(leadsToDirectory, (isDirectory) => (isDirectory ? `${name}/` : name))
    },
    { concurrency: 16 },
  )
  const end = offset - 1 + limit
  const sorted = names.toSorted((a, b) => a.localeCompare(b))
  return { entries: sorted.slice(offset - 1, end), offset, total: names.length, truncated: end < names.length }
})
