/**
 * An agent may write a rule that ignores files which snapshots know. What it does to them must go back nevertheless, and
 * come forward again, so for snapshots such a rule doesn't hold.
 */
import { Effect } from "effect"
import { basename, join } from "node:path"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { nulEnded, nulSeparated } from "../../git/runGit.ts"
import { askIgnored, withoutLinks } from "./askIgnored.ts"
import { type Git, gitWith } from "./indexGit.ts"
import { onSnapshots, onUsers, type SnapshotRepository } from "./SnapshotRepository.ts"

const fileOf = ({ gitdir }: SnapshotRepository) => join(gitdir, "covered")

/** The files of which that is known. */
export const load = Effect.fnUntraced(function* (repository: SnapshotRepository) {
  const fs = yield* FSUtil.Service
  const text = yield* Effect.orElseSucceed(fs.readFileString(fileOf(repository)), () => "")
  return new Set(text.split("\0").filter((path) => path !== ""))
})

const isRules = (path: string) => basename(path) === ".gitignore"

/** What the rules of a snapshot ignore. */
const ignoredIn = Effect.fnUntraced(function* (
  repository: SnapshotRepository,
  hash: string,
  rules: ReadonlyArray<string>,
  paths: ReadonlyArray<string>,
) {
  const fs = yield* FSUtil.Service
  const folder = yield* fs.makeTempDirectoryScoped()
  const git = gitWith(repository, join(folder, "index"))
  yield* git(["read-tree", hash])
  yield* git(["checkout-index", `--prefix=${folder}/`, "-z", "--stdin"], { stdin: nulEnded(rules) })
  const { stdout } = yield* onUsers(repository, ["rev-parse", "--absolute-git-dir"])
  return yield* askIgnored(repository, paths, { gitdir: stdout.toString("utf8").trim(), folder })
}, Effect.scoped)

/** Remembers which files of a snapshot are ignored since, if rules are among what has `changed`. Tells whether any are. */
export const note = Effect.fnUntraced(function* (
  repository: SnapshotRepository,
  hash: string,
  changed: ReadonlyArray<string>,
) {
  if (!changed.some(isRules)) return false
  const fs = yield* FSUtil.Service
  const { stdout } = yield* onSnapshots(repository, ["ls-tree", "-r", "--name-only", "-z", hash])
  const paths = nulSeparated(stdout)
  const known = yield* load(repository)
  const now = [...((yield* askIgnored(repository, paths)) ?? [])].filter((path) => !known.has(path))
  if (now.length === 0) return false
  const before = yield* ignoredIn(repository, hash, paths.filter(isRules), now)
  const covered = now.filter((path) => before?.has(path) === false)
  if (covered.length === 0) return false
  const draft = `${fileOf(repository)}.tmp`
  yield* fs.writeFileString(draft, [...known, ...covered].join("\0"))
  yield* fs.rename(draft, fileOf(repository))
  return true
}, Effect.orDie)

/** Git passes over what is ignored unless it gets the names. */
export const stage = Effect.fnUntraced(function* (
  repository: SnapshotRepository,
  git: Git,
  covered: ReadonlySet<string>,
) {
  if (covered.size === 0) return
  const stdin = nulEnded(yield* withoutLinks(repository, [...covered]))
  const { exitCode, stderr } = yield* git(["update-index", "--add", "--remove", "-z", "--stdin"], { stdin })
  if (exitCode !== 0) yield* Effect.logWarning("failed to add ignored files", { stderr: stderr.toString("utf8") })
})
