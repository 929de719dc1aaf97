/** How a configuration names a plugin: a package of the registry, a `file://` address or a path, with options or without. */
import { isAbsolute } from "node:path"
import { parsePackageSpec } from "./parsePackageSpec.ts"

export type Options = Readonly<Record<string, unknown>>
export type Specification = string | readonly [spec: string, options: Options]
export type Source = "file" | "npm"

export const pluginSpecifier = (plugin: Specification): string => (typeof plugin === "string" ? plugin : plugin[0])

export const pluginOptions = (plugin: Specification): Options | undefined =>
  typeof plugin === "string" ? undefined : plugin[1]

/** An address, a path that begins with a dot, or an absolute one, that of a Windows drive on any system. */
export const isPathPluginSpec = (spec: string): boolean =>
  /^(file:\/\/|\.|[a-zA-Z]:[\\/])/.test(spec) || isAbsolute(spec)

export const pluginSource = (spec: string): Source => (isPathPluginSpec(spec) ? "file" : "npm")

export interface Parsed {
  /** The package's name; the whole specification when that names none. */
  readonly pkg: string
  /** A version, range or tag. Empty when no package is named. */
  readonly version: string
}

export const parsePluginSpecifier = (spec: string): Parsed => {
  const { name, raw, rawSpec, subSpec } = parsePackageSpec(spec) ?? {}
  if (name) return { pkg: name, version: raw === name ? "latest" : (rawSpec ?? "") }
  if (!subSpec?.name) return { pkg: spec, version: "" }
  return { pkg: subSpec.name, version: subSpec.rawSpec === "*" ? "latest" : subSpec.rawSpec || "latest" }
}

/** What these did is part of the engine by now. */
export const DEPRECATED_PLUGIN_PACKAGES = ["tessaret-openai-codex-auth", "tessaret-copilot-auth"]

export const isDeprecatedPlugin = (spec: string): boolean =>
  DEPRECATED_PLUGIN_PACKAGES.some((name) => spec.includes(name))
