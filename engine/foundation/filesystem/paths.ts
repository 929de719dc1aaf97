/** Questions about paths that need no service. `FSUtil` and `Filesystem` offer them too. */
import { realpathSync } from "node:fs"
import { dirname, extname, isAbsolute, join, relative, resolve as absolute, sep } from "node:path"
import mimeTypes from "mime-types"

const onWindows = process.platform === "win32"

/** Ways in which Unix tools on Windows write a drive, in the order in which they are tried. */
const unixDrives = [
  /^\/([a-zA-Z]):(?:[\\/]|$)/,
  /^\/([a-zA-Z])(?:\/|$)/,
  /^\/cygdrive\/([a-zA-Z])(?:\/|$)/,
  /^\/mnt\/([a-zA-Z])(?:\/|$)/,
]

/** `/c/Users` becomes `C:/Users`. */
export const drivePath = (path: string): string =>
  unixDrives.reduce(
    (written, drive) => written.replace(drive, (_, letter: string) => `${letter.toUpperCase()}:/`),
    path,
  )

/** On Windows, turns a path as Unix tools write it into one that the system knows. */
export const windowsPath = (path: string): string => (onWindows ? drivePath(path) : path)

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === "ENOENT"

const trueSpelling = (path: string) => {
  try {
    return realpathSync.native(path)
  } catch {
    return path
  }
}

/** On Windows, a path has one spelling afterwards. */
export const normalizePath = (path: string): string => (onWindows ? trueSpelling(absolute(windowsPath(path))) : path)

/** The same for a pattern that may end in a star. */
export const normalizePathPattern = (pattern: string): string => {
  if (!onWindows || pattern === "*") return pattern
  const directory = /^(.*)[\\/]\*$/.exec(pattern)?.[1]
  if (directory === undefined) return normalizePath(pattern)
  return join(normalizePath(/^([a-zA-Z]:)?$/.test(directory) ? `${directory}\\` : directory), "*")
}

/** Absolute and without symbolic links; a path that doesn't exist yet stays as it is written. */
export const resolve = (path: string): string => {
  const written = absolute(windowsPath(path))
  try {
    return normalizePath(realpathSync(written))
  } catch (error) {
    if (isMissing(error)) return normalizePath(written)
    throw error
  }
}

/** Whether `child` is `parent` or lies below it, judged by the texts alone. */
export const contains = (parent: string, child: string): boolean => {
  const path = relative(parent, child)
  return !isAbsolute(path) && path !== ".." && !path.startsWith(`..${sep}`)
}

export const overlaps = (a: string, b: string): boolean => contains(a, b) || contains(b, a)

export const mimeType = (path: string): string => mimeTypes.lookup(extname(path)) || "application/octet-stream"

/**
 * The directories from `start` up to `stop`, both included. A `stop` that is never met, spelled differently for
 * example, leads to the root.
 */
export function* ancestors(start: string, stop?: string): Generator<string> {
  for (let directory = start; ; directory = dirname(directory)) {
    yield directory
    if (directory === stop || directory === dirname(directory)) return
  }
}
