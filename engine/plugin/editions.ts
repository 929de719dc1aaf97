/**
 * Node keeps a module for the life of the process. So that a plugin that was mended runs its new code when its directory
 * is opened again, a changed file begins a new edition, which is part of the address of all that is loaded from then on.
 */
import { statSync } from "node:fs"
import { createRequire, type ResolveHookContext } from "node:module"
import { fileURLToPath, pathToFileURL } from "node:url"

const { cache } = createRequire(import.meta.url)

const stampOf = (file: string): string | undefined => {
  try {
    const { mtimeMs, size, ino } = statSync(file)
    return [mtimeMs, size, ino].join()
  } catch {
    return undefined
  }
}

/** The files that were loaded, as they were then. */
const loaded = new Map<string, string | undefined>()
const failures = new Map<string, number>()
let edition = 1

const remember = (file: string) => loaded.has(file) || loaded.set(file, stampOf(file))

/** Packages are no part of this: plugins share them, and they don't change. */
export const isPackaged = (address: string): boolean => /^file:.*\/node_modules\//.test(address)

export const currentEdition = (): number => {
  const changed = [...loaded].filter(([file, stamp]) => stampOf(file) !== stamp)
  if (changed.length === 0) return edition
  for (const [file] of changed) loaded.set(file, stampOf(file))
  // What is required rather than imported is known by its path alone.
  for (const file of loaded.keys()) delete cache[file]
  return ++edition
}

const inEdition = (address: string, name: string | null) => {
  const url = new URL(address)
  if (name) url.searchParams.set("edition", name)
  return url.href
}

/** The address at which to import a file. */
export const addressOf = (file: string): string => {
  const address = pathToFileURL(file).href
  if (!isPackaged(address)) remember(file)
  // Tools that compile take what follows a "." for the file's extension.
  const name = [currentEdition(), failures.get(file) ?? 0].join("-")
  return name === "1-0" ? address : inEdition(address, name)
}

/** Node keeps a failure too, although the reason may pass: the next attempt gets an address of its own. */
export const forgetFailure = (file: string): void => void failures.set(file, (failures.get(file) ?? 0) + 1)

export const isLoaded = (address: string): boolean => address.startsWith("file:") && loaded.has(fileURLToPath(address))

/** What a loaded file imports belongs to its edition. */
export const follow = (address: string, { parentURL: parent = "", conditions }: ResolveHookContext): string => {
  if (!isLoaded(parent) || !address.startsWith("file:") || isPackaged(address)) return address
  remember(fileURLToPath(address))
  return conditions.includes("require") ? address : inEdition(address, new URL(parent).searchParams.get("edition"))
}
