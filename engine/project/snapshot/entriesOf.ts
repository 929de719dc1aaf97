import { Effect } from "effect"
import { nulSeparated } from "../../git/runGit.ts"
import { LostError } from "./RevertError.ts"
import { onSnapshots, type SnapshotRepository } from "./SnapshotRepository.ts"

/** A file in a tree: its mode and its object. Nothing where there is none. */
export type Entry = string | undefined
export type Entries = ReadonlyMap<string, string>

export const objectOf = (entry: string) => entry.split(" ")[1]!

/** It has no content here. */
export const isSubmodule = (entry: string) => entry.startsWith("160000 ")

/** From a listing of a tree, or of an index. */
export const entriesIn = (listing: Buffer): Entries =>
  new Map(
    nulSeparated(listing).flatMap((row) => {
      const [, mode, object, path] = /^(\d+) (?:[a-z]+ )?([0-9a-f]{40,})[^\t]*\t(.+)$/s.exec(row) ?? []
      return path === undefined ? [] : [[path, `${mode} ${object}`] as const]
    }),
  )

/** Those of these paths. */
export const entriesAt = (entries: Entries, paths: Iterable<string>): Entries =>
  new Map(Array.from(paths).flatMap((path) => (entries.has(path) ? [[path, entries.get(path)!]] : [])))

/** As an index takes them in. */
export const rowsOf = (entries: Entries) => Array.from(entries, ([path, entry]) => `${entry}\t${path}`)

/** The most names that git gets in one command. For more, it lists the whole tree. */
const most = 100

/** What a tree holds of these files. */
export const entriesOf = Effect.fnUntraced(function* (
  repository: SnapshotRepository,
  tree: string,
  paths: ReadonlyArray<string>,
) {
  const names = paths.length > most ? ["."] : paths
  if (names.length === 0) return new Map() as Entries
  const { exitCode, stdout } = yield* onSnapshots(repository, ["ls-tree", "-r", "-z", tree, "--", ...names])
  return exitCode === 0 ? entriesIn(stdout) : yield* new LostError({ hash: tree })
})
