/** What became of each file between two snapshots. */
import { Array, Effect } from "effect"
import { emptyPatch } from "../../git/emptyPatch.ts"
import type { FileChange, FileDiff } from "../../git/FileDiff.ts"
import { nameInPatch } from "../../git/nameInPatch.ts"
import { PATCH_CONTEXT_LINES, patchOptions } from "../../git/patchOptions.ts"
import { nulSeparated } from "../../git/runGit.ts"
import { headerAndHunks, splitPatch } from "../../git/splitPatch.ts"
import { ignoredOf } from "./excludes.ts"
import { onSnapshots, type SnapshotRepository } from "./SnapshotRepository.ts"

interface Row {
  readonly file: string
  /** Git's letter for the kind of change. */
  readonly code: string
  readonly additions: string
  readonly deletions: string
}

/** Patches are asked for in parts, so that no command line or answer grows too long. */
const batchSize = 100

const statusOf = (code: string): FileChange => (code === "A" ? "added" : code === "D" ? "deleted" : "modified")

const countOf = (text: string) => Number.parseInt(text, 10) || 0

/** First git lists a code and a path for each file, then the counts and the path. */
const rowsOf = (parts: ReadonlyArray<string>): ReadonlyArray<Row> => {
  const codes = new Map<string, string>()
  let place = 0
  for (; parts[place]?.startsWith(":"); place += 2) codes.set(parts[place + 1]!, parts[place]!.at(-1)!)
  return parts.slice(place).flatMap((part) => {
    const [, additions, deletions, file] = /^([^\t]*)\t([^\t]*)\t(.+)$/s.exec(part) ?? []
    return file === undefined
      ? []
      : [{ file, code: codes.get(file) ?? "M", additions: additions!, deletions: deletions! }]
  })
}

/** A file that became a link, or the other way round, goes in one patch and comes in the next. */
const patchesOf = ({ code }: Row) => (code === "T" ? 2 : 1)

const patchRows = (rows: ReadonlyArray<Row>, patches: ReadonlyArray<string>): ReadonlyArray<FileDiff> => {
  let place = 0
  return rows.map((row) => {
    const own = patches.slice(place, (place += patchesOf(row)))
    const isBinary = row.additions === "-" && row.deletions === "-"
    return {
      file: row.file,
      patch: isBinary ? "" : emptyPatch(row.file) + own.map((patch) => headerAndHunks(patch).hunks ?? "").join(""),
      additions: countOf(row.additions),
      deletions: countOf(row.deletions),
      status: statusOf(row.code),
    }
  })
}

export const compareTrees = Effect.fnUntraced(function* (repository: SnapshotRepository, from: string, to: string) {
  const diff = (options: ReadonlyArray<string>, paths: ReadonlyArray<string>, cwd: string) =>
    onSnapshots(repository, ["diff", ...patchOptions, "--no-renames", ...options, from, to, "--", ...paths], { cwd })

  const listed = yield* diff(["--raw", "--numstat", "-z"], ["."], repository.directory)
  if (listed.exitCode !== 0) return []
  const rows = rowsOf(nulSeparated(listed.stdout))
  const ignored = yield* ignoredOf(
    repository,
    rows.map(({ file }) => file),
  )
  const shown = rows.filter(({ file }) => !ignored.has(file))
  const batches = yield* Effect.forEach(Array.chunksOf(shown, batchSize), (batch) =>
    Effect.map(
      diff(
        [`--unified=${PATCH_CONTEXT_LINES}`],
        batch.map(({ file }) => file),
        repository.worktree,
      ),
      // What was a file can be a folder now: its name then brings the ignored files in there along.
      ({ stdout }) => {
        const patches = splitPatch(stdout.toString("utf8"))
        return patchRows(
          batch,
          patches.filter((patch) => !ignored.has(nameInPatch(patch) ?? "")),
        )
      },
    ),
  )
  return batches.flat()
})
