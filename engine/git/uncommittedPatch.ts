/**
 * All that isn't committed in a part of a working tree, as a patch that brings every byte of it along: untracked files,
 * binary ones, and text in any encoding.
 */
import { isUtf8 } from "node:buffer"
import { join } from "node:path"
import { Effect } from "effect"
import type * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import { textOfPatch } from "./binaryPatch.ts"
import { copyIndex } from "./copyIndex.ts"
import { apart, listAsEmpty, type Run } from "./listAsEmpty.ts"
import { PATCH_CONTEXT_LINES, patchOptions } from "./patchOptions.ts"
import type { GitOptions, GitResult } from "./runGit.ts"

export interface Uncommitted {
  /** The root of the working tree. */
  readonly worktree: string
  /** The part of it, relative and with forward slashes. */
  readonly scope: string
  /** What it is compared with. */
  readonly from: string
}

const textOf = ({ stdout }: GitResult) => stdout.toString("utf8").trim()

/** One letter for each byte while the list is taken apart: a name needn't be UTF-8. */
const fileNames = ({ stdout }: GitResult) =>
  stdout
    .toString("latin1")
    .split("\0")
    .filter((name) => name !== "")
    .map((name) => Buffer.from(name, "latin1"))

/** A repository without an index has nothing that an index could tell. */
const copyIfPresent = (files: FSUtil.Interface, from: string, to: string) =>
  copyIndex(files, from, to).pipe(
    Effect.catchIf(
      (error) => error.reason._tag === "NotFound",
      () => Effect.void,
    ),
    Effect.orDie,
  )

/** They are captured in one step, and there can be thousands. */
const mention = (names: ReadonlyArray<Buffer>) =>
  names.length > 1 ? `${names[0]} and ${names.length - 1} more` : `${names[0]}`

/** `runOr` runs git for a step, and is told what has failed in case git itself doesn't say. */
export const uncommittedPatch = <E>(
  runOr: (failure: string) => Run<E>,
  files: FSUtil.Interface,
  { worktree, scope, from }: Uncommitted,
) =>
  Effect.gen(function* () {
    const git = (failure: string, args: ReadonlyArray<string>, options?: Partial<GitOptions>) =>
      runOr(failure)([...apart, ...args], { cwd: worktree, ...options })
    const cannotCapture = "Failed to capture tracked changes"

    const listing = ["ls-files", "--others", "--exclude-standard", "-z", "--", scope]
    const untracked = fileNames(yield* git("Failed to list untracked changes", listing))
    const userIndex = textOf(yield* git(cannotCapture, ["rev-parse", "--path-format=absolute", "--git-path", "index"]))
    const env = { GIT_INDEX_FILE: join(yield* Effect.orDie(files.makeTempDirectoryScoped()), "index") }
    yield* copyIfPresent(files, userIndex, env.GIT_INDEX_FILE)
    const runForUntracked = runOr(`Failed to capture untracked change: ${mention(untracked)}`)
    yield* listAsEmpty(runForUntracked, worktree, env.GIT_INDEX_FILE, untracked)

    const diff = (settings: ReadonlyArray<string>, context: number) => {
      const options = [...patchOptions, "--no-renames", "--binary", "--full-index", `--unified=${context}`]
      return git(cannotCapture, [...settings, "diff", ...options, from, "--", scope], { env })
    }
    const { stdout } = yield* diff(["-c", "core.quotepath=false"], 3)
    if (isUtf8(stdout)) return stdout.toString("utf8")
    return textOfPatch(stdout, (yield* diff(["-c", "core.quotepath=true"], PATCH_CONTEXT_LINES)).stdout)
  }).pipe(Effect.scoped)
