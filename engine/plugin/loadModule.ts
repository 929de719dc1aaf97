import { Predicate } from "effect"
import { statSync } from "node:fs"
import { registerHooks, type ResolveHookSync } from "node:module"
import { dirname, extname, join, resolve } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import { INDEX_FILES, pathOf } from "../package/PluginTarget.ts"
import { addressOf, follow, forgetFailure, isLoaded, isPackaged } from "./editions.ts"
import { compile, isTypeScript } from "./typeScript.ts"

/** The exports by name. */
export type Module = Readonly<Record<string, unknown>>

/** Names may lack their extension, bear that of the compiled file, or mean the directory that holds an index file. */
const fileAt = (path: string): string | undefined =>
  [
    path,
    ...INDEX_FILES.map((name) => path + extname(name)),
    path.replace(/\.([cm]?)js$/, ".$1ts"),
    ...INDEX_FILES.map((name) => join(path, name)),
  ].find((candidate) => statSync(candidate, { throwIfNoEntry: false })?.isFile())

const isLeftToUs = (address: string) =>
  isTypeScript(address) && (isLoaded(address) || isPackaged(address) || address.includes(".tsx"))

const resolveLeniently: ResolveHookSync = (specifier, context, next) => {
  try {
    return next(specifier, context)
  } catch (error) {
    const { parentURL: parent = "" } = context
    const isOurs = specifier.startsWith(".") && (isLoaded(parent) || isLeftToUs(parent))
    const file = isOurs && fileAt(resolve(dirname(fileURLToPath(parent)), specifier))
    if (!file) throw error
    return next(pathToFileURL(file).href, context)
  }
}

registerHooks({
  resolve: (specifier, context, next) => {
    const found = resolveLeniently(specifier, context, next)
    return { ...found, url: follow(found.url, context) }
  },
  load: (address, context, next) =>
    isLeftToUs(address) ? { ...compile(fileURLToPath(address)), shortCircuit: true } : next(address, context),
})

/** An ES module that was compiled to CommonJS keeps its exports one level deeper. */
const exportsOf = (module: Module): Module | undefined => {
  const { "module.exports": exported = module } = module
  if (exported === null) return undefined
  return Predicate.isObject(exported) && exported["__esModule"] ? exported : module
}

/**
 * Loads what somebody outside the engine wrote, in JavaScript or TypeScript, and again when its files have changed. Nothing
 * when the module is empty.
 */
export const loadModule = async (target: string): Promise<Module | undefined> => {
  const path = pathOf(target)
  const file = fileAt(path) ?? path
  try {
    return exportsOf((await import(addressOf(file))) as Module)
  } catch (error) {
    forgetFailure(file)
    throw error
  }
}
