/** Where a plugin lies: the directory of its installed package, or the `file://` address of a file or directory. */
import { join, resolve } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import * as Filesystem from "../foundation/filesystem/Filesystem.ts"
import * as Npm from "./Npm.ts"
import { isPathPluginSpec, parsePluginSpecifier } from "./PluginSpecifier.ts"

/** What a directory without a manifest is entered by, in this order. */
export const INDEX_FILES = ["index.ts", "index.tsx", "index.js", "index.mjs", "index.cjs"]

/** Accepts an address too. */
export const pathOf = (target: string): string => (target.startsWith("file://") ? fileURLToPath(target) : target)

/** A malformed address lies nowhere. Whoever loads the plugin says what is wrong with it. */
export const liesIn = (directory: string, spec: string): boolean => {
  try {
    return isPathPluginSpec(spec) && Filesystem.contains(directory, pathOf(spec))
  } catch {
    return false
  }
}

export const isDirectory = async (path: string): Promise<boolean> =>
  (await Filesystem.statAsync(path))?.isDirectory() ?? false

export const indexFileIn = async (directory: string): Promise<string | undefined> => {
  const files = INDEX_FILES.map((name) => join(directory, name))
  const found = await Promise.all(files.map(Filesystem.exists))
  return files[found.indexOf(true)]
}

export const resolvePathPluginTarget = async (spec: string): Promise<string> => {
  const path = resolve(pathOf(spec))
  if (!(await isDirectory(path))) return spec.startsWith("file://") ? spec : pathToFileURL(path).href
  if (await Filesystem.exists(join(path, "package.json"))) return pathToFileURL(path).href
  const index = await indexFileIn(path)
  if (index) return pathToFileURL(index).href
  throw new Error(`Plugin directory ${path} is missing package.json or index file`)
}

/** Installs a package that isn't there yet. A bare name means the latest version. */
export const resolvePluginTarget = async (spec: string): Promise<string> => {
  if (isPathPluginSpec(spec)) return resolvePathPluginTarget(spec)
  const { pkg, version } = parsePluginSpecifier(spec)
  return (await Npm.add(pkg === spec && version ? `${spec}@${version}` : spec)).directory
}
