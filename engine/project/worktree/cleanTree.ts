import { Effect } from "effect"
import { resolve, sep } from "node:path"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { type GitResult, messageOf } from "../../git/runGit.ts"
import { directoryAddress } from "../directoryAddress.ts"

type RunGit = (cwd: string, args: ReadonlyArray<string>) => Effect.Effect<GitResult>

/** `warning: failed to remove 'build/x': Permission denied` */
const leftBehind = /^\s*warning:\s+failed to remove\s+(.*):\s/gim

const pathsIn = ({ stderr, stdout }: GitResult): ReadonlyArray<string> =>
  [...`${stderr}\n${stdout}`.matchAll(leftBehind)]
    .map(([, path = ""]) => path.trim().replace(/^(['"])(.*)\1$/, "$2"))
    .filter((path) => path !== "")

/** Takes away all that git doesn't know. What git itself can't remove is tried once more, as long as it lies inside. */
const sweep = Effect.fnUntraced(function* (git: RunGit, files: FSUtil.Interface, tree: string) {
  const clean = git(tree, ["clean", "-ffdx"])
  const first = yield* clean
  const paths = first.exitCode === 0 ? [] : pathsIn(first)
  const inside = paths
    .map((path) => directoryAddress(resolve(tree, path)))
    .filter((path) => path.startsWith(tree + sep))
  if (paths.length === 0) return first
  yield* Effect.forEach(inside, (path) => Effect.ignore(files.remove(path, { recursive: true })), { concurrency: 8 })
  return yield* clean
})

/** Makes a working tree equal to a commit, with its submodules and without anything else. Fails with git's own words. */
export const cleanTree = Effect.fnUntraced(function* (
  git: RunGit,
  files: FSUtil.Interface,
  tree: string,
  commit: string,
) {
  const steps: ReadonlyArray<readonly [work: Effect.Effect<GitResult>, failure: string]> = [
    [git(tree, ["reset", "--hard", commit]), "Failed to reset worktree to target"],
    [sweep(git, files, tree), "Failed to clean worktree"],
    [git(tree, ["submodule", "update", "--init", "--recursive", "--force"]), "Failed to update submodules"],
    [git(tree, ["submodule", "foreach", "--recursive", "git", "reset", "--hard"]), "Failed to reset submodules"],
    [git(tree, ["submodule", "foreach", "--recursive", "git", "clean", "-fdx"]), "Failed to clean submodules"],
  ]
  for (const [work, failure] of steps) {
    const result = yield* work
    if (result.exitCode !== 0) return yield* Effect.fail(messageOf(result, failure))
  }
  const status = yield* git(tree, ["status", "--porcelain=v1"])
  if (status.exitCode !== 0) return yield* Effect.fail(messageOf(status, "Failed to read git status"))
  const changes = status.stdout.toString("utf8").trim()
  if (changes) return yield* Effect.fail(`Worktree reset left local changes:\n${changes}`)
})
