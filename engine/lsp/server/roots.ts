/** Where the project of a file begins, by the files that mark such a place. */
import { readdir, readFile } from "node:fs/promises"
import { dirname, relative, sep } from "node:path"
import { isTrustedIn } from "../../config/isTrustedIn.ts"
import * as Filesystem from "../../foundation/filesystem/Filesystem.ts"
import * as Glob from "../../foundation/filesystem/Glob.ts"
import { ancestors } from "../../foundation/filesystem/paths.ts"
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import type { FindRoot } from "./LSPServer.ts"
import { isModuleOf } from "./isModuleOf.ts"

const isPattern = (marker: string) => marker.includes("*")

const namesIn = (folder: string) => readdir(folder).catch(() => [])

const isMarked = async (folder: string, markers: ReadonlyArray<string>): Promise<boolean> => {
  const named = markers
    .filter((marker) => !isPattern(marker))
    .map((name) => Filesystem.exists(`${folder}${sep}${name}`))
  if ((await Promise.all(named)).includes(true)) return true
  const patterns = markers.filter(isPattern)
  if (patterns.length === 0) return false
  return (await namesIn(folder)).some((name) => patterns.some((pattern) => Glob.match(pattern, name)))
}

const nearestMarked = async (markers: ReadonlyArray<string>, file: string, { directory }: InstanceContext) => {
  for (const folder of ancestors(dirname(file), directory)) if (await isMarked(folder, markers)) return folder
  return undefined
}

type Markers = ReadonlyArray<string>

/** The nearest folder with one of the markers. None below a folder that is marked as somebody else's. */
export const StrictNearestRoot =
  (includePatterns: Markers, excludePatterns: Markers = []): FindRoot =>
  async (file, instance) => {
    if (excludePatterns.length > 0 && (await nearestMarked(excludePatterns, file, instance))) return undefined
    return nearestMarked(includePatterns, file, instance)
  }

/** The same, and the instance's directory where nothing is marked. */
export const NearestRoot =
  (includePatterns: Markers, excludePatterns: Markers = []): FindRoot =>
  async (file, instance) => {
    if (excludePatterns.length > 0 && (await nearestMarked(excludePatterns, file, instance))) return undefined
    return (await nearestMarked(includePatterns, file, instance)) ?? instance.directory
  }

export const instanceDirectory: FindRoot = async (_, { directory }) => directory

const firstOf =
  (...finders: ReadonlyArray<FindRoot>): FindRoot =>
  async (file, instance) => {
    for (const find of finders) {
      const root = await find(file, instance)
      if (root !== undefined) return root
    }
    return undefined
  }

export const goRoot = firstOf(StrictNearestRoot(["go.work"]), NearestRoot(["go.mod", "go.sum"]))

/** Every folder with such a file would be marked by it, so the patterns count only where the project isn't named. */
export const terraformRoot = firstOf(
  StrictNearestRoot([".terraform.lock.hcl", "terraform.tfstate"]),
  NearestRoot(["*.tf"]),
)
export const juliaRoot = firstOf(StrictNearestRoot(["Project.toml", "Manifest.toml"]), NearestRoot(["*.jl"]))

const readOrNothing = (path: string) => readFile(path, "utf8").catch(() => "")

const nearestCrate = NearestRoot(["Cargo.toml", "Cargo.lock"])

/** The workspace that a crate belongs to, within the working tree. Its server runs the scripts of all crates in there. */
export const rustRoot: FindRoot = async (file, instance) => {
  const crate = await nearestCrate(file, instance)
  if (crate === undefined) return undefined
  const isTrusted = isTrustedIn(instance)
  for (const folder of ancestors(crate)) {
    if (folder === dirname(folder) || !folder.startsWith(instance.worktree)) break
    const manifest = `${folder}${sep}Cargo.toml`
    if (isTrusted(manifest) && (await readOrNothing(manifest)).includes("[workspace]")) return folder
  }
  return crate
}

/** The outermost of the projects that name one another as their modules. */
const mavenRoot: FindRoot = async (file, { directory }) => {
  const [nearest, ...above] = await Filesystem.findUp("pom.xml", dirname(file), directory)
  if (nearest === undefined) return undefined
  let root = dirname(nearest)
  for (const pom of above) {
    if (!isModuleOf(await readOrNothing(pom), relative(dirname(pom), root))) break
    root = dirname(pom)
  }
  return root
}

const gradleSettings = ["settings.gradle", "settings.gradle.kts"]

export const javaRoot = firstOf(
  StrictNearestRoot(["gradlew", "gradlew.bat"], gradleSettings),
  StrictNearestRoot(gradleSettings),
  StrictNearestRoot(["build.gradle", "build.gradle.kts"]),
  mavenRoot,
  StrictNearestRoot([".project", ".classpath"]),
)

export const kotlinRoot = firstOf(
  StrictNearestRoot(gradleSettings),
  StrictNearestRoot(["gradlew", "gradlew.bat"]),
  StrictNearestRoot(["build.gradle.kts", "build.gradle"]),
  NearestRoot(["pom.xml"]),
)

const nearestFlake = NearestRoot(["flake.nix"])

/** A flake in the instance's own directory says no more than the working tree does. */
export const nixRoot: FindRoot = async (file, instance) => {
  const flake = await nearestFlake(file, instance)
  return flake === instance.directory ? instance.worktree : flake
}
