import { Effect } from "effect"
import { join } from "node:path"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { nulSeparated } from "../../git/runGit.ts"
import * as borrowed from "./borrowed.ts"
import * as leftOut from "./leftOut.ts"
import { enter, forget, type Git } from "./indexGit.ts"
import { refreshIndex } from "./refreshIndex.ts"
import type { SnapshotRepository } from "./SnapshotRepository.ts"
import { type Start, withIndex } from "./withIndex.ts"

/**
 * An index can be of no use: it names objects that the user's git has cleared away since, or the user's own is one that
 * our git can't read. Then the next start is tried, and the whole working tree listed.
 */
const starts: ReadonlyArray<Start> = ["kept", "user's", "none"]

/** Git clears away what is a week old. A state that is met again has its old objects, which must count as new. */
const renew = Effect.fnUntraced(function* ({ gitdir }: SnapshotRepository, hash: string) {
  const fs = yield* FSUtil.Service
  const now = new Date()
  const loose = join(gitdir, "objects", hash.slice(0, 2), hash.slice(2))
  const packs = fs.glob("*.pack", { cwd: join(gitdir, "objects", "pack"), absolute: true })
  const files = (yield* fs.existsSafe(loose)) ? [loose] : yield* Effect.orElseSucceed(packs, () => [])
  yield* Effect.forEach(files, (file) => Effect.ignore(fs.utimes(file, now, now)), { discard: true })
})

const rowsOf = Effect.fnUntraced(function* (git: Git, paths: ReadonlySet<string>) {
  const rows = nulSeparated((yield* git(["ls-files", "--stage", "-z"])).stdout)
  return rows.filter((row) => paths.has(row.slice(row.indexOf("\t") + 1)))
})

const attempt = (repository: SnapshotRepository, start: Start) =>
  withIndex(repository, start, (git) =>
    Effect.gen(function* () {
      const folder = start === "kept" ? repository.directory : repository.worktree
      const refreshed = yield* refreshIndex(repository, git, folder)
      if (!refreshed) return ""
      const { leftOut: absent, unknown } = refreshed
      // Whoever went back to what a file was before would lose what it is.
      const known = unknown.length > 0 ? yield* rowsOf(git, new Set(unknown)) : []
      if (unknown.length > 0 && (yield* forget(git, unknown)).exitCode !== 0) return ""
      const written = yield* git(["write-tree"])
      // Else a large file would count as new from now on, and be left out.
      if (known.length > 0) yield* enter(git, known)
      if (written.exitCode !== 0) {
        yield* Effect.logWarning("failed to write snapshot", { start, stderr: written.stderr.toString("utf8") })
        return ""
      }
      if (!(yield* borrowed.areThere(repository, git, start === "none"))) return ""
      const hash = written.stdout.toString("utf8").trim()
      yield* leftOut.record(repository, hash, [...absent, ...unknown])
      yield* renew(repository, hash)
      return hash
    }),
  )

/** The hash of the tree that holds the working tree as it is, or the empty text. */
export const takeSnapshot = Effect.fnUntraced(function* (repository: SnapshotRepository) {
  for (const start of starts) {
    const hash = yield* attempt(repository, start)
    if (hash !== "") return hash
  }
  return ""
})
