/** Which files stay out of snapshots: those that the user's repository ignores, and new ones that are too large. */
import { Effect } from "effect"
import { join } from "node:path"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { askIgnored, withoutLinks } from "./askIgnored.ts"
import * as covered from "./covered.ts"
import { onUsers, type SnapshotRepository } from "./SnapshotRepository.ts"

/** Files that git doesn't know yet may have up to this many bytes. */
const limit = 2 * 1024 * 1024

/** Written as a pattern that matches this path only. No pattern can hold the end of a line. */
const patternOf = (path: string) =>
  `/${path}`
    .replaceAll(/[\\*?[]/g, "\\$&")
    .replaceAll(/[\r\n]/g, "?")
    .replace(/ $/, "\\ ")

/** The user's own exclude file. Linked working trees and submodules keep it elsewhere, and git knows where. */
const usersExcludes = Effect.fnUntraced(function* (repository: SnapshotRepository) {
  const fs = yield* FSUtil.Service
  const folder = join(repository.worktree, ".git")
  const isLinked = fs.existsSafe(join(folder, "commondir"))
  if ((yield* fs.isDir(folder)) && !(yield* isLinked)) return join(folder, "info", "exclude")
  const place = yield* onUsers(repository, ["rev-parse", "--path-format=absolute", "--git-path", "info/exclude"])
  return place.stdout.toString("utf8").trim()
})

/** Leaves out what the user's own exclude file says, and these files. */
export const writeExcludes = Effect.fnUntraced(function* (
  repository: SnapshotRepository,
  paths: ReadonlyArray<string> = [],
) {
  const fs = yield* FSUtil.Service
  const read = (file: string) => Effect.orElseSucceed(fs.readFileString(file), () => undefined)
  const users = yield* usersExcludes(repository)
  const lines = [(users && (yield* read(users))?.trimEnd()) ?? "", ...paths.map(patternOf)].filter(
    (line) => line !== "",
  )
  const text = lines.map((line) => `${line}\n`).join("")
  const file = join(repository.gitdir, "info", "exclude")
  if (text !== (yield* read(file))) yield* Effect.orDie(fs.writeWithDirs(file, text))
})

/** Those of the paths that the user's repository ignores, tracked ones too. */
export const ignoredOf = Effect.fnUntraced(function* (repository: SnapshotRepository, paths: ReadonlyArray<string>) {
  if (paths.length === 0) return new Set<string>()
  // One path that leads through a link costs the answer for all.
  const ignored =
    (yield* askIgnored(repository, paths)) ??
    (yield* askIgnored(repository, yield* withoutLinks(repository, paths))) ??
    new Set<string>()
  const known = yield* covered.load(repository)
  return new Set([...ignored].filter((path) => !known.has(path)))
})

export const tooLarge = Effect.fnUntraced(function* ({ worktree }: SnapshotRepository, paths: ReadonlyArray<string>) {
  const fs = yield* FSUtil.Service
  const isLarge = (path: string) =>
    fs.lstat(join(worktree, path)).pipe(
      Effect.map(({ type, size }) => type === "File" && Number(size) > limit),
      // Git gives up all files when it can't look at one that is there.
      Effect.catch(({ reason }) => Effect.succeed(reason._tag !== "NotFound")),
    )
  return yield* Effect.filter(paths, isLarge, { concurrency: 8 })
})
