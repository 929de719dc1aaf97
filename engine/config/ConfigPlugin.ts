/** Which plugins a configuration names, and where each name came from. */
import { dirname, resolve } from "node:path"
import { pathToFileURL } from "node:url"
import { containsPath } from "../foundation/instance/containsPath.ts"
import * as Glob from "../foundation/filesystem/Glob.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import { isPathPluginSpec, parsePluginSpecifier, pluginSpecifier } from "../package/PluginSpecifier.ts"
import { resolvePathPluginTarget } from "../package/PluginTarget.ts"
import type * as ConfigPluginV1 from "./document/ConfigPluginV1.ts"

type Spec = ConfigPluginV1.Spec

export interface PluginOrigin {
  readonly spec: Spec
  /** The file, directory or address that names the plugin. */
  readonly source: string
  readonly scope: "global" | "local"
}

const addressOf = (path: string, file: string) => {
  if (path.startsWith("file://")) return path
  const onWindows = /^[a-zA-Z]:[\\/]/.test(path)
  return pathToFileURL(onWindows ? path : resolve(dirname(file), path), onWindows ? { windows: true } : {}).href
}

/** A path in a configuration file is meant from there: it becomes a `file://` address. */
export const resolvePluginSpec = async (spec: Spec, file: string): Promise<Spec> => {
  const path = pluginSpecifier(spec)
  if (!isPathPluginSpec(path)) return spec
  const address = addressOf(path, file)
  const target = await resolvePathPluginTarget(address).catch(() => address)
  return typeof spec === "string" ? target : [target, spec[1]]
}

/** One record for each plugin, the last: a later layer may name another version or other options. */
export const deduplicatePluginOrigins = (origins: ReadonlyArray<PluginOrigin>): ReadonlyArray<PluginOrigin> => {
  const keyOf = ({ spec }: PluginOrigin) => parsePluginSpecifier(pluginSpecifier(spec)).pkg
  const last = new Map(origins.map((origin) => [keyOf(origin), origin]))
  return origins.filter((origin) => last.get(keyOf(origin)) === origin)
}

/** A plugin is local when the project itself, or whoever runs the engine for it, asks for it. */
export const pluginScopeForSource = (source: string, instance: InstanceContext): PluginOrigin["scope"] => {
  if (/^https?:\/\//.test(source)) return "global"
  return source === "TESSARET_CONFIG_CONTENT" || containsPath(source, instance) ? "local" : "global"
}

/** The plugin files of a configuration directory. */
export const load = async (directory: string): Promise<ReadonlyArray<string>> => {
  const files = await Glob.scan("{plugin,plugins}/*.{ts,js}", {
    cwd: directory,
    absolute: true,
    dot: true,
    symlink: true,
  })
  return files.map((file) => pathToFileURL(file).href)
}
