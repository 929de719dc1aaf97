/*
 * Searches a location by running ripgrep. Setting it up starts one listing that fills an array of
 * files and a set of folders, and `find` ranks these in memory, so an early call sees just what
 * has arrived by then. `glob` and `grep` don't use the lists: they look up their target on disk,
 * run ripgrep from its folder and rewrite the paths found as relative to the location.
 */
import { Effect } from "effect"
import { basename, dirname, relative, resolve, sep } from "node:path"
import * as Location from "../../foundation/event/Location.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import type { Entry, FindInput, GlobInput, GrepInput } from "../FileSystemMatch.ts"
import * as Ripgrep from "../ripgrep/Ripgrep.ts"
import { rankPaths } from "./rankPaths.ts"

const all = Number.MAX_SAFE_INTEGER

/** A folder without version control may be anything, even a whole disk. */
const MAX_UNVERSIONED_FILES = 100_000

/** Every folder on the way to a file that was listed. */
const addFolders = (folders: Set<string>, path: string) => {
  // Goes from the inside out: `src/a/b.ts` gives `src/a`, then `src`, each with the platform's
  // separator at its end, by which `find` tells folders from files.
  for (let end = path.lastIndexOf("/"); end > 0; end = path.lastIndexOf("/", end - 1)) {
    const folder = path.slice(0, end) + sep
    // A folder is added together with those above it, so once one is known the rest are too.
    if (folders.has(folder)) return
    folders.add(folder)
  }
}

/** The location's files as they were when it was opened. The list grows in the background. */
const listLocation = Effect.gen(function* () {
  const ripgrep = yield* Ripgrep.Service
  const { directory: cwd, vcs } = yield* Location.Service
  const files: Array<string> = []
  const folders = new Set<string>()
  const onEntry = ({ path }: Entry) => {
    files.push(path)
    addFolders(folders, path)
  }
  const listing = ripgrep.find({ cwd, pattern: "*", limit: vcs ? all : MAX_UNVERSIONED_FILES, onEntry })
  // The listing ends with the scope. If it fails, the search still opens, with the paths that came
  // until then.
  yield* Effect.forkScoped(Effect.ignoreCause(listing))
  // The keys are the entry types, so `find` can pick by `type`. These are the collections that the
  // listing goes on filling, not copies.
  return { file: files, directory: folders }
})

export const makeRipgrepSearch = Effect.gen(function* () {
  const ripgrep = yield* Ripgrep.Service
  const disk = yield* FSUtil.Service
  const { directory } = yield* Location.Service
  const listed = yield* listLocation

  /** The folder to search in, and the file if one is meant. */
  const targetOf = Effect.fnUntraced(function* (path = ".") {
    const target = resolve(directory, path)
    const isFolder = (yield* disk.stat(target)).type === "Directory"
    return isFolder ? { cwd: target } : { cwd: dirname(target), file: basename(target) }
  })
  // Paths come back as seen from the folder searched: `a.ts` found in `src` becomes `src/a.ts`.
  const inLocation = (cwd: string, entry: Entry): Entry => ({
    ...entry,
    path: relative(directory, resolve(cwd, entry.path)),
  })

  return {
    find: ({ query, type, limit = 50 }: FindInput) =>
      Effect.sync(() =>
        rankPaths(query, type ? listed[type] : [...listed.file, ...listed.directory], limit).map((path): Entry => ({
          path,
          type: path.endsWith(sep) ? "directory" : "file",
        })),
      ),
    glob: Effect.fnUntraced(function* ({ pattern, path, limit = all }: GlobInput) {
      const { cwd } = yield* targetOf(path)
      const found = yield* ripgrep.glob({ cwd, pattern, limit })
      return found.map((entry) => inLocation(cwd, entry))
    }, Effect.orDie),
    grep: Effect.fnUntraced(function* ({ pattern, path, include, limit = all }: GrepInput) {
      const { cwd, file } = yield* targetOf(path)
      const found = yield* ripgrep.grep({ cwd, pattern, include, limit, file })
      return found.map((match) => ({ ...match, entry: inLocation(cwd, match.entry) }))
    }, Effect.orDie),
  }
})
