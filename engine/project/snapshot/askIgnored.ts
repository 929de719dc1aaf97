import { Effect, Option } from "effect"
import { join } from "node:path"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { nulEnded, nulSeparated } from "../../git/runGit.ts"
import { foldersOf } from "./foldersOf.ts"
import { onUsers, type SnapshotRepository } from "./SnapshotRepository.ts"

/** What lies there, if anything does. */
export const typeOf = Effect.fnUntraced(function* (file: string) {
  const fs = yield* FSUtil.Service
  return Option.getOrUndefined(yield* Effect.option(fs.lstat(file)))?.type
})

/** Those of the paths that don't lead through a link: a folder may have become one since git saw them. */
export const withoutLinks = Effect.fnUntraced(function* (
  { worktree }: SnapshotRepository,
  paths: ReadonlyArray<string>,
) {
  const isLink = (folder: string) => Effect.map(typeOf(join(worktree, folder)), (type) => type === "SymbolicLink")
  const links = new Set(yield* Effect.filter(new Set(paths.flatMap(foldersOf)), isLink, { concurrency: 8 }))
  return paths.filter((path) => !foldersOf(path).some((folder) => links.has(folder)))
})

/** A colon would begin an instruction to git. */
const asPath = (path: string) => (path.startsWith(":") ? `./${path}` : path)

/** Ignore files count as they lie in `rules`, by default in the working tree. Nothing when git couldn't tell. */
export const askIgnored = Effect.fnUntraced(function* (
  repository: SnapshotRepository,
  paths: ReadonlyArray<string>,
  rules?: { readonly gitdir: string; readonly folder: string },
) {
  const place = rules ? ["--git-dir", rules.gitdir, "--work-tree", rules.folder] : []
  const stdin = nulEnded(paths.map(asPath))
  const command = [...place, "check-ignore", "--no-index", "--stdin", "-z"]
  const { exitCode, stdout } = yield* onUsers(repository, command, { stdin, ...(rules && { cwd: rules.folder }) })
  if (exitCode !== 0 && exitCode !== 1) return undefined
  return new Set(nulSeparated(stdout).map((path) => path.replace(/^\.\/:/, ":")))
})
