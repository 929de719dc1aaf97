import { existsSync, readdirSync } from "node:fs"
import { basename, dirname, join, resolve } from "node:path"
import * as Global from "./environment/Global.ts"
import { lookOf } from "./filesystem/lookOf.ts"
import { windowsPath } from "./filesystem/paths.ts"

/** `~/a` lies in the user's home directory. */
export const inHome = (name: string): string => (/^~(?:[\\/]|$)/.test(name) ? Global.Path.home + name.slice(1) : name)

const namesIn = (folder: string): ReadonlyArray<string> => {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** An absolute path as the disk spells it, which models and clients may write otherwise. */
export const asOnDisk = (path: string): string => {
  const [parent, name] = [dirname(path), basename(path)]
  if (parent === path || existsSync(path)) return path
  const folder = asOnDisk(parent)
  const [alike = name, ...others] = namesIn(folder).filter((other) => lookOf(other) === lookOf(name))
  const spelled = others.length === 0 ? alike : name
  return folder === parent && spelled === name ? path : join(folder, spelled)
}

/** What a model means by a name, from the directory on unless the name says where it begins. */
export const pathNamed = (directory: string, name: string): string =>
  asOnDisk(resolve(directory, windowsPath(inHome(name))))
