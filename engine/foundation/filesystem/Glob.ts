/** Finds files by pattern: `{agent,agents}/**` + `/*.md`. */
import { readdirSync, realpathSync, statSync } from "node:fs"
import { readdir, realpath, stat } from "node:fs/promises"
import { join, resolve } from "node:path"
import { globMatcher } from "./globMatcher.ts"

export interface Options {
  /** The directory to search, the process's own by default. */
  readonly cwd?: string
  readonly absolute?: boolean
  /** Lets wildcards match names that begin with a dot. */
  readonly dot?: boolean
  /** Looks into directories behind symbolic links. */
  readonly symlink?: boolean
  readonly include?: "file" | "all"
}

/** A pattern that begins with "!" matches what the rest of it doesn't. */
const matcher = (pattern: string, options: Pick<Options, "dot">): ((path: string) => boolean) => {
  if (!pattern.startsWith("!")) return globMatcher(pattern, options)
  const isExcluded = globMatcher(pattern.slice(1), options)
  return (path) => !isExcluded(path)
}

export const match = (pattern: string, path: string): boolean => matcher(pattern, { dot: true })(path)

/** The matches below `cwd`, by name within each directory. A directory that is missing or forbidden holds none. */
export const scan = async (pattern: string, options: Options = {}): Promise<Array<string>> => {
  const search = searchFor(pattern, options)
  let step = search.next()
  while (!step.done) step = search.next(await list(step.value))
  return step.value
}

export const scanSync = (pattern: string, options: Options = {}): Array<string> => {
  const search = searchFor(pattern, options)
  let step = search.next()
  while (!step.done) step = search.next(listSync(step.value))
  return step.value
}

interface Entry {
  readonly name: string
  readonly kind: "file" | "directory" | "other"
  /** Where a symbolic link really leads. */
  readonly target?: string
}

/** Asks for the entries of one directory after another, and returns what matched. */
type Search = Generator<string, Array<string>, ReadonlyArray<Entry>>

const isPlainName = (name: string) => /^(?:\\.|[^\\*?[{])*$/.test(name)

/** Splits off the leading directories without wildcards, so that the search begins as deep as it can. */
const splitPattern = (pattern: string) => {
  if (pattern.startsWith("!")) return { base: "", glob: pattern }
  const names = pattern.split("/")
  const folders = names.slice(0, -1)
  const first = folders.findIndex((name) => !isPlainName(name))
  const count = first < 0 ? folders.length : first
  const base = folders.slice(0, count).map((name) => `${name.replace(/\\(.)/g, "$1")}/`)
  return { base: base.join(""), glob: names.slice(count).join("/") }
}

const namesHidden = (glob: string) => /(^|[/{,])\./.test(glob)

function* searchFor(pattern: string, options: Options): Search {
  const { base, glob } = splitPattern(pattern)
  const root = resolve(options.cwd ?? ".", base)
  const matches = matcher(glob, options)
  const hidden = options.dot || namesHidden(glob)
  const depth = glob.includes("**") ? Infinity : glob.split("/").length
  const found: Array<string> = []

  const wanted = (entry: Entry) => entry.kind === "file" || options.include === "all"
  const enters = (entry: Entry, followed: ReadonlyArray<string>) =>
    entry.kind === "directory" &&
    (hidden || !entry.name.startsWith(".")) &&
    (entry.target === undefined || (options.symlink === true && !followed.includes(entry.target)))

  function* visit(
    directory: string,
    level: number,
    followed: ReadonlyArray<string>,
  ): Generator<string, void, ReadonlyArray<Entry>> {
    for (const entry of yield join(root, directory)) {
      const path = directory ? `${directory}/${entry.name}` : entry.name
      if (wanted(entry) && matches(path)) found.push(path)
      if (level < depth && enters(entry, followed))
        yield* visit(path, level + 1, entry.target ? [...followed, entry.target] : followed)
    }
  }
  yield* visit("", 1, [])
  return found.map((path) => join(options.absolute ? root : base, path))
}

const unreadable = new Set(["ENOENT", "ENOTDIR", "EACCES", "EPERM", "ELOOP"])

const orIfUnreadable =
  <A>(fallback: A) =>
  (error: NodeJS.ErrnoException): A => {
    if (unreadable.has(error.code ?? "")) return fallback
    throw error
  }

interface Status {
  readonly isFile: () => boolean
  readonly isDirectory: () => boolean
}

const kindOf = (status: Status) => (status.isFile() ? "file" : status.isDirectory() ? "directory" : "other")
const byName = (a: Entry, b: Entry) => (a.name < b.name ? -1 : 1)

const list = async (directory: string): Promise<ReadonlyArray<Entry>> => {
  const entries = await readdir(directory, { withFileTypes: true }).catch(orIfUnreadable([]))
  const followed = entries.map(async (entry): Promise<Entry> => {
    const { name } = entry
    if (!entry.isSymbolicLink()) return { name, kind: kindOf(entry) }
    const target = await realpath(join(directory, name)).catch(orIfUnreadable(""))
    return { name, kind: target ? kindOf(await stat(target)) : "other", target }
  })
  return (await Promise.all(followed)).toSorted(byName)
}

const attempt = <A>(work: () => A, fallback: A): A => {
  try {
    return work()
  } catch (error) {
    return orIfUnreadable(fallback)(error as NodeJS.ErrnoException)
  }
}

const listSync = (directory: string): ReadonlyArray<Entry> =>
  attempt(() => readdirSync(directory, { withFileTypes: true }), [])
    .map((entry): Entry => {
      const { name } = entry
      if (!entry.isSymbolicLink()) return { name, kind: kindOf(entry) }
      const target = attempt(() => realpathSync(join(directory, name)), "")
      return { name, kind: target ? kindOf(statSync(target)) : "other", target }
    })
    .toSorted(byName)
