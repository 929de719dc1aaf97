/**
 * The repository that keeps the snapshots of a working tree. It lies outside of it, borrows the objects of the user's own
 * repository and never changes anything there.
 */
import { Effect } from "effect"
import { join } from "node:path"
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import * as Hash from "../../foundation/lock/Hash.ts"
import * as AppProcess from "../../foundation/process/AppProcess.ts"
import { type GitOptions, runGitSafe } from "../../git/runGit.ts"

export interface SnapshotRepository {
  /** The part of the working tree that the instance was opened for. */
  readonly directory: string
  readonly worktree: string
  readonly gitdir: string
}

export const repositoryOf = (data: string, { directory, worktree, project }: InstanceContext): SnapshotRepository => ({
  directory,
  worktree,
  gitdir: join(data, "snapshot", project.id, Hash.fast(worktree)),
})

export type Options = Partial<GitOptions>

/** A file named "[id].md" doesn't mean "i.md" too. */
const settings = [
  "--literal-pathspecs",
  ...["core.longpaths=true", "core.symlinks=true"].flatMap((setting) => ["-c", setting]),
  ...["core.autocrlf=false", "core.quotepath=false"].flatMap((setting) => ["-c", setting]),
]

/** Runs git on the snapshots. */
export const onSnapshots = Effect.fnUntraced(function* (
  { worktree, gitdir }: SnapshotRepository,
  args: ReadonlyArray<string>,
  options?: Options,
) {
  const address = ["--git-dir", gitdir, "--work-tree", worktree]
  return yield* runGitSafe(yield* AppProcess.Service, [...settings, ...address, ...args], { cwd: worktree, ...options })
})

export const lines = (objects: ReadonlyArray<string>) => objects.map((object) => `${object}\n`).join("")

/** Which of these objects git can't find. */
export const missingIn = Effect.fnUntraced(function* (repository: SnapshotRepository, objects: ReadonlyArray<string>) {
  const { stdout } = yield* onSnapshots(repository, ["cat-file", "--batch-check"], { stdin: lines(objects) })
  return stdout.toString("utf8").match(/^\S+(?= missing$)/gm) ?? []
})

/** Runs git on the user's own repository, only to read. */
export const onUsers = Effect.fnUntraced(function* (
  { worktree }: SnapshotRepository,
  args: ReadonlyArray<string>,
  options?: Options,
) {
  const command = ["--no-optional-locks", "-c", "core.quotepath=false", ...args]
  return yield* runGitSafe(yield* AppProcess.Service, command, { cwd: worktree, ...options })
})
