/**
 * The objects that snapshots borrow from the user's repository. Its git may clear some away, and doesn't know that they are
 * still needed. To look for each takes time, so that is done only after something has changed there.
 */
import { Effect, Option } from "effect"
import { join } from "node:path"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { nulSeparated } from "../../git/runGit.ts"
import type { SnapshotRepository } from "./SnapshotRepository.ts"
import type { Git } from "./indexGit.ts"

const timeOf = Effect.fnUntraced(function* (path: string) {
  const fs = yield* FSUtil.Service
  const status = yield* Effect.option(fs.stat(path))
  return Option.getOrUndefined(Option.flatMap(status, ({ mtime }) => mtime))?.getTime() ?? 0
})

/** Changes when the user's git has packed its objects or cleared some away. */
const stateOf = Effect.fnUntraced(function* ({ gitdir }: SnapshotRepository) {
  const fs = yield* FSUtil.Service
  const file = join(gitdir, "objects", "info", "alternates")
  const directories = (yield* Effect.orElseSucceed(fs.readFileString(file), () => "")).split("\n").slice(0, -1)
  const times = yield* Effect.forEach(directories, (directory) =>
    Effect.all([timeOf(directory), timeOf(join(directory, "pack"))]),
  )
  return times.flat().join(" ")
})

const submodule = "160000"

/** Git takes the presence of a folder's entry for that of its files. */
const isComplete = Effect.fnUntraced(function* (git: Git) {
  const entries = nulSeparated((yield* git(["ls-files", "--stage", "-t", "-z"])).stdout).map((row) => row.split(" ", 3))
  // Earlier engines left marks by which git overlooks files.
  if (entries.some(([tag]) => tag === "S")) return false
  const objects = entries.filter(([, mode]) => mode !== submodule).map(([, , object]) => `${object}\n`)
  const { stdout } = yield* git(["cat-file", "--batch-check=%(objecttype)"], { stdin: objects.join("") })
  return !stdout.includes(" missing\n")
})

const noteIn = ({ gitdir }: SnapshotRepository) => join(gitdir, "complete")

/**
 * Whether git still finds every file that the index names. What is broken in the user's repository, a new index can't mend
 * either.
 */
export const areThere = Effect.fnUntraced(function* (repository: SnapshotRepository, git: Git, isNew: boolean) {
  const fs = yield* FSUtil.Service
  const noted = yield* Effect.orElseSucceed(fs.readFileString(noteIn(repository)), () => undefined)
  const state = yield* stateOf(repository)
  if (noted === state) return true
  const complete = isNew || (yield* isComplete(git))
  if (complete) yield* Effect.orDie(fs.writeFileString(noteIn(repository), state))
  return complete
})
