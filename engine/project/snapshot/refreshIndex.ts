import { Effect } from "effect"
import { nulSeparated } from "../../git/runGit.ts"
import * as covered from "./covered.ts"
import { ignoredOf, tooLarge, writeExcludes } from "./excludes.ts"
import { forget, type Git } from "./indexGit.ts"
import type { SnapshotRepository } from "./SnapshotRepository.ts"

interface Listing {
  /** Known to the index, and different now. */
  readonly changed: ReadonlyArray<string>
  readonly deleted: ReadonlyArray<string>
  readonly untracked: ReadonlyArray<string>
  readonly ignored: ReadonlyArray<string>
  /** Folders that git can't open. It says so in words only. */
  readonly closed: ReadonlyArray<string>
}

const kindOf = (row: string): Exclude<keyof Listing, "closed"> | undefined => {
  if (row.startsWith("??")) return "untracked"
  if (row.startsWith("!!")) return "ignored"
  if (row[1] === " ") return undefined
  return row[1] === "D" ? "deleted" : "changed"
}

const options = ["--porcelain=v1", "-z", "--no-renames", "--untracked-files=all", "--ignored=matching"]

const list = Effect.fnUntraced(function* (git: Git, cwd: string) {
  const { exitCode, stdout, stderr } = yield* git(["status", ...options, "--ignore-submodules=dirty", "--", "."], {
    cwd,
    env: { LC_ALL: "C", LANGUAGE: "" },
  })
  if (exitCode !== 0) {
    yield* Effect.logWarning("failed to list snapshot files", { exitCode, stderr: stderr.toString("utf8") })
    return undefined
  }
  const rows = Map.groupBy(nulSeparated(stdout), kindOf)
  const pathsOf = (kind: Exclude<keyof Listing, "closed">) => (rows.get(kind) ?? []).map((row) => row.slice(3))
  return {
    changed: pathsOf("changed"),
    deleted: pathsOf("deleted"),
    untracked: pathsOf("untracked"),
    ignored: pathsOf("ignored"),
    closed: [...stderr.toString("utf8").matchAll(/^warning: could not open directory '(.+?)\/?': /gm)].map(
      ([, folder]) => `${folder}/`,
    ),
  } satisfies Listing
})

/** Git lists a repository inside the working tree as a folder. It keeps its own history. */
const isRepository = (path: string) => path.endsWith("/")

/** While other programs write and delete files, git can meet one that has just gone. */
const attempts = 4

/**
 * One command for the whole folder: given each file by name, git gives up all of them when one has gone meanwhile. Returns
 * what git couldn't take in, and nothing if that can be anything.
 */
const stage = Effect.fnUntraced(function* (git: Git, cwd: string) {
  const add = (which: "--all" | "--update") => git(["add", which, "--sparse", "--ignore-errors", "--", "."], { cwd })
  for (let attempt = 0; attempt < attempts; attempt++) {
    const { exitCode, stderr } = yield* add("--all")
    if (exitCode === 0) return []
    yield* Effect.logWarning("failed to add snapshot files", { exitCode, stderr: stderr.toString("utf8") })
    // The others are in.
    if (exitCode === 1) break
    // At least what git knows already. On a full disk, not even that.
    if ((yield* add("--update")).exitCode > 1) return undefined
  }
  const rest = yield* list(git, cwd)
  return rest && [...rest.changed, ...rest.deleted, ...rest.untracked.filter((path) => !isRepository(path))]
})

interface Refreshed {
  /** What lies there and doesn't belong into the index. */
  readonly leftOut: ReadonlyArray<string>
  /** What git can't read, or can't store on a full disk. The index may still say what it was before. */
  readonly unknown: ReadonlyArray<string>
}

/** Brings the index up to what lies in a folder now. Nothing when git couldn't tell. */
export const refreshIndex = Effect.fnUntraced(function* (repository: SnapshotRepository, git: Git, folder: string) {
  // A file that was too large is looked at again: it may have shrunk.
  yield* writeExcludes(repository)
  const found = yield* list(git, folder)
  if (!found) return undefined
  const files = found.untracked.filter((path) => !isRepository(path))
  const candidates = [...found.changed, ...files]
  const ignored = yield* ignoredOf(repository, candidates)
  if (ignored.size > 0) {
    yield* Effect.logInfo("removing gitignored files from snapshot", { count: ignored.size })
    yield* forget(git, ignored)
  }
  const large = yield* tooLarge(
    repository,
    found.untracked.filter((path) => !ignored.has(path)),
  )
  const leftOut = [...ignored, ...large, ...found.untracked.filter(isRepository)]
  if (leftOut.length > 0) yield* writeExcludes(repository, leftOut)
  const hasNews = candidates.length > ignored.size + large.length || found.deleted.length > 0
  const unstaged = hasNews ? yield* stage(git, folder) : []
  if (!unstaged) return undefined
  const tracked = found.closed.length > 0 ? nulSeparated((yield* git(["ls-files", "-z"])).stdout) : []
  const unknown = [...unstaged, ...tracked.filter((path) => found.closed.some((closed) => path.startsWith(closed)))]
  const known = yield* covered.load(repository)
  yield* covered.stage(repository, git, known)
  return {
    leftOut: [...found.ignored.filter((path) => !known.has(path)), ...leftOut, ...found.closed],
    unknown,
  } satisfies Refreshed
})
