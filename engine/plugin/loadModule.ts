import { Predicate } from "effect"
import { readFileSync } from "node:fs"
import { registerHooks, stripTypeScriptTypes } from "node:module"
import { extname, join } from "node:path"
import { fileURLToPath, pathToFileURL } from "node:url"
import * as Filesystem from "../foundation/filesystem/Filesystem.ts"
import { INDEX_FILES, pathOf } from "../package/PluginTarget.ts"

/** The exports by name. */
export type Module = Readonly<Record<string, unknown>>

/** Node runs TypeScript by itself, but neither inside packages nor in files named `.tsx`. */
const isLeftToUs = (address: string) => /^file:.*(\/node_modules\/.*\.m?ts|\.tsx)$/.test(address)

const sourceOf = (address: string) => stripTypeScriptTypes(readFileSync(fileURLToPath(address), "utf8"))

registerHooks({
  load: (address, context, next) =>
    isLeftToUs(address) ? { format: "module", source: sourceOf(address), shortCircuit: true } : next(address, context),
})

/** A manifest may leave out the extension of its main file, or name the directory that holds an index file. */
const fileAt = async (path: string): Promise<string> => {
  const candidates = [
    path,
    ...INDEX_FILES.map((name) => path + extname(name)),
    ...INDEX_FILES.map((name) => join(path, name)),
  ]
  const found = await Promise.all(candidates.map(Filesystem.statAsync))
  return candidates[found.findIndex((status) => status?.isFile())] ?? path
}

/** An ES module that was compiled to CommonJS keeps its exports one level deeper. */
const exportsOf = (module: Module): Module | undefined => {
  const { "module.exports": exported = module } = module
  if (exported === null) return undefined
  return Predicate.isObject(exported) && exported["__esModule"] ? exported : module
}

/** Loads what somebody outside the engine wrote, in JavaScript or TypeScript. Nothing when the module is empty. */
export const loadModule = async (target: string): Promise<Module | undefined> => {
  const file = await fileAt(pathOf(target))
  return exportsOf((await import(pathToFileURL(file).href)) as Module)
}
