import { chmodSync, cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { dirname, join, sep } from "node:path"
import { externalPackages } from "../bundles/externalPackages.ts"
import { root } from "../step.ts"
import { bundles } from "./buildBundles.ts"
import { readFiles } from "./contents.ts"
import { fetchPackages } from "./fetchPackages.ts"
import { findPackages } from "./findPackages.ts"
import type { Target } from "./Target.ts"

/** Nobody reads these in an installed application. */
const isLeftOut = (path: string) => /\.([cm]?ts|map)$|(^|[/\\])(__pycache__|\.bin)$/.test(path)

/** Gathers one version of the application in a folder: all that it needs from a system, other programs apart. */
export const gather = async (target: Target, folder: string): Promise<void> => {
  const packages = await fetchPackages(target)
  rmSync(folder, { recursive: true, force: true })
  for (const path of readFiles) copy(join(root, path), join(folder, path))
  for (const path of findPackages(packages.root, externalPackages)) copyPackage(packages.root, path, folder)
  for (const { result, place } of bundles)
    write(join(folder, place), withCompiledModules(readFileSync(join(root, result), "utf8")))
  write(join(folder, "package.json"), `{ "type": "module" }\n`)
  const program = join(folder, target.platform === "win32" ? "node.exe" : "node")
  cpSync(packages.node, program)
  chmodSync(program, 0o755)
}

const write = (file: string, content: string) => {
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, content)
}

const copy = (from: string, to: string) =>
  cpSync(from, to, { recursive: true, dereference: true, filter: (path) => !isLeftOut(path) })

/** Without the packages that lie in it: of these, only some are needed. */
const copyPackage = (packagesRoot: string, path: string, folder: string) => {
  const source = join(packagesRoot, path)
  const inner = join(source, "node_modules") + sep
  const filter = (each: string) => !isLeftOut(each) && !`${each}${sep}`.startsWith(inner)
  cpSync(source, join(folder, path), { recursive: true, dereference: true, filter })
}

/** Modules ask for their own addresses, and for those of others. No source lies there any more. */
const withCompiledModules = (code: string) => code.replaceAll(/(new URL\((["'`])[^"'`]+)\.ts\2,/g, "$1.js$2,")
