/** What a plugin's manifest says: where to enter, and for which engines the plugin is made. */
import { Predicate } from "effect"
import { dirname, join, resolve } from "node:path"
import { pathToFileURL } from "node:url"
import semver from "semver"
import * as Filesystem from "../foundation/filesystem/Filesystem.ts"
import { type Source, pluginSource } from "../package/PluginSpecifier.ts"
import { indexFileIn, isDirectory, pathOf } from "../package/PluginTarget.ts"

/** The engine loads plugins of the kind "server", terminal clients those of the kind "tui". One package can hold both. */
export type Kind = "server" | "tui"

export interface PluginPackage {
  readonly dir: string
  /** The path of the manifest. */
  readonly pkg: string
  readonly json: Readonly<Record<string, unknown>>
}

export interface PluginEntry {
  readonly spec: string
  readonly source: Source
  readonly target: string
  readonly pkg: PluginPackage | undefined
  /** The module to load: its address, or the plugin's directory when nothing more is known. */
  readonly entry: string | undefined
}

export const readPluginPackage = async (target: string): Promise<PluginPackage> => {
  const path = pathOf(target)
  const dir = (await isDirectory(path)) ? path : dirname(path)
  const pkg = join(dir, "package.json")
  const json = await Filesystem.readJson(pkg)
  if (!Predicate.isObject(json)) throw new Error(`${pkg} must hold an object`)
  return { dir, pkg, json }
}

/** A path can be a plugin without a manifest, a package can't. */
const packageOf = (source: Source, target: string): Promise<PluginPackage | undefined> =>
  source === "npm" ? readPluginPackage(target) : readPluginPackage(target).catch(() => undefined)

/** Follows links: what lies elsewhere is no part of the plugin. */
export const resolvePackageFile = (spec: string, raw: string, kind: Kind, { dir }: PluginPackage): string => {
  const file = Filesystem.resolve(resolve(dir, pathOf(raw)))
  if (Filesystem.contains(Filesystem.resolve(dir), file)) return file
  throw new Error(`Plugin ${spec} resolved ${kind} entry outside plugin directory`)
}

const exportFor = (kind: Kind, exports: unknown): string | undefined => {
  const entry = Predicate.isObject(exports) ? exports[`./${kind}`] : undefined
  const paths = Predicate.isObject(entry) ? [entry["import"], entry["default"]] : [entry]
  return paths.find(Predicate.isString)
}

const mainOf = ({ main }: PluginPackage["json"]) => (typeof main === "string" ? main.trim() : undefined)

export const resolvePackageEntrypoint = (spec: string, kind: Kind, found: PluginPackage): string | undefined => {
  const raw = exportFor(kind, found.json["exports"]) || (kind === "server" && mainOf(found.json))
  return raw ? pathToFileURL(resolvePackageFile(spec, raw, kind, found)).href : undefined
}

/** Nothing when the plugin has other entries, but none of this kind. */
export const resolvePluginEntrypoint = async (
  spec: string,
  target: string,
  kind: Kind,
  known?: PluginPackage,
): Promise<string | undefined> => {
  const source = pluginSource(spec)
  const found = known ?? (await packageOf(source, target))
  const declared = found && resolvePackageEntrypoint(spec, kind, found)
  if (declared) return declared
  const listsEntries = Predicate.isObject(found?.json["exports"])
  if (!listsEntries || !(await isDirectory(pathOf(target)))) return target
  const index = source === "file" ? await indexFileIn(pathOf(target)) : undefined
  return index && pathToFileURL(index).href
}

export const createPluginEntry = async (spec: string, target: string, kind: Kind): Promise<PluginEntry> => {
  const source = pluginSource(spec)
  const pkg = await packageOf(source, target)
  return { spec, source, target, pkg, entry: await resolvePluginEntrypoint(spec, target, kind, pkg) }
}

/** Fails when the manifest asks for another engine. Engines of version 0 take every plugin. */
export const checkPluginCompatibility = async (
  target: string,
  engineVersion: string,
  known?: PluginPackage,
): Promise<void> => {
  if (!semver.valid(engineVersion) || semver.major(engineVersion) === 0) return
  const found = known ?? (await readPluginPackage(target).catch(() => undefined))
  const engines = found?.json["engines"]
  const range = Predicate.isObject(engines) ? engines["tessaret"] : undefined
  if (typeof range !== "string" || semver.satisfies(engineVersion, range)) return
  throw new Error(`Plugin requires tessaret ${range}, but running ${engineVersion}`)
}
