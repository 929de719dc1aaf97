import { Effect } from "effect"
import { join } from "node:path"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { nulEnded } from "../../git/runGit.ts"
import { onSnapshots, type Options, type SnapshotRepository } from "./SnapshotRepository.ts"

/** Runs git with an index that is the caller's alone. */
export type Git = ReturnType<typeof gitWith>

export const gitWith = (repository: SnapshotRepository, index: string) =>
  Effect.fnUntraced(function* (args: ReadonlyArray<string>, options?: Options) {
    const fs = yield* FSUtil.Service
    // Git leaves its lock when it is killed, and nobody else uses this index.
    yield* Effect.ignore(fs.remove(`${index}.lock`, { force: true }))
    return yield* onSnapshots(repository, args, { ...options, env: { ...options?.env, GIT_INDEX_FILE: index } })
  })

/** Rows such as `ls-files --stage` lists them. They lose their marks, and git compares the content of the files again. */
export const enter = (git: Git, rows: Iterable<string>) =>
  git(["update-index", "--add", "--replace", "-z", "--index-info"], { stdin: nulEnded(rows) })

export const forget = (git: Git, paths: Iterable<string>) =>
  git(["update-index", "--force-remove", "-z", "--stdin"], { stdin: nulEnded(paths) })

/** Holds nothing but these rows. */
export const treeOf = Effect.fnUntraced(
  function* (repository: SnapshotRepository, rows: Iterable<string>) {
    const fs = yield* FSUtil.Service
    const git = gitWith(repository, join(yield* fs.makeTempDirectoryScoped(), "index"))
    yield* enter(git, rows)
    return (yield* git(["write-tree"])).stdout.toString("utf8").trim()
  },
  Effect.scoped,
  Effect.orDie,
)
