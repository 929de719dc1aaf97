import { Duration, Effect, Option } from "effect"
import { dirname } from "node:path"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import * as leftBehind from "./leftBehind.ts"
import * as leftOut from "./leftOut.ts"
import { onSnapshots, type SnapshotRepository } from "./SnapshotRepository.ts"

const prune = "7.days"
const age = Duration.days(7)

const isOld = Effect.fnUntraced(function* (path: string) {
  const fs = yield* FSUtil.Service
  const { mtime } = yield* fs.stat(path)
  return Option.exists(mtime, (time) => Date.now() - time.getTime() > Duration.toMillis(age))
})

const removeOld = Effect.fnUntraced(function* (paths: ReadonlyArray<string>) {
  const fs = yield* FSUtil.Service
  const remove = Effect.fnUntraced(function* (path: string) {
    if (yield* isOld(path)) yield* fs.remove(path, { recursive: true })
  })
  yield* Effect.forEach(paths, (path) => Effect.ignore(remove(path)), { discard: true })
})

/** What an engine had begun when it was killed, and notes about snapshots that go at the same age. */
const begun = Effect.fnUntraced(function* ({ gitdir }: SnapshotRepository) {
  const fs = yield* FSUtil.Service
  const indexes = yield* fs.glob("*.index{,.lock}", { cwd: gitdir, absolute: true })
  const repositories = yield* fs.glob("*.tmp", { cwd: dirname(gitdir), absolute: true, include: "all" })
  const notes = yield* fs.glob("*", { cwd: leftBehind.folderOf({ gitdir }), absolute: true })
  return [...indexes, ...repositories, ...notes]
})

/** Snapshots older than a week go, and what belonged to them. */
export const clearOld = Effect.fnUntraced(function* (repository: SnapshotRepository) {
  const { exitCode, stderr } = yield* onSnapshots(repository, ["gc", `--prune=${prune}`])
  if (exitCode !== 0) {
    yield* Effect.logWarning("cleanup failed", { exitCode, stderr: stderr.toString("utf8").trim() })
    return
  }
  const unused = Effect.all([begun(repository), leftOut.unused(repository)])
  yield* Effect.ignore(Effect.flatMap(unused, (paths) => removeOld(paths.flat())))
  yield* Effect.logInfo("cleanup", { prune })
})
