import { Effect } from "effect"
import type { GitOptions, GitResult } from "./runGit.ts"

/** Runs git, and fails on an exit code that isn't 0. */
export type Run<E> = (args: ReadonlyArray<string>, options: GitOptions) => Effect.Effect<GitResult, E>

/** For commands with an index of their own: the user's settings are about the user's one. */
export const apart = ["--literal-pathspecs", "-c", "core.splitIndex=false"]

/** A repository inside the working tree is named like a folder. Its files are its own affair. */
const isFile = (name: Buffer) => name.at(-1) !== "/".charCodeAt(0)

/**
 * Lists untracked files in an index as if they were tracked and empty. Git then compares them like any other file: all in
 * one command, links and odd names included. The names are bytes, for they needn't be UTF-8.
 */
export const listAsEmpty = <E>(run: Run<E>, worktree: string, index: string, names: ReadonlyArray<Buffer>) =>
  Effect.gen(function* () {
    const own = names.filter(isFile)
    if (own.length === 0) return
    const { stdout } = yield* run(["hash-object", "--stdin"], { cwd: worktree, stdin: "" })
    const start = Buffer.from(`100644 ${stdout.toString("utf8").trim()}\t`)
    const stdin = Buffer.concat(own.flatMap((name) => [start, name, Buffer.alloc(1)]))
    const env = { GIT_INDEX_FILE: index }
    yield* run([...apart, "update-index", "--add", "--replace", "-z", "--index-info"], { cwd: worktree, env, stdin })
  })
