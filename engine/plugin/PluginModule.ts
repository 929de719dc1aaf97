/** What a plugin's module exports: one object, `export default { id: "acme", server: async (input, options) => hooks }`. */
import { Predicate } from "effect"
import type { Source } from "../package/PluginSpecifier.ts"
import type { Module } from "./loadModule.ts"
import type { ServerPlugin } from "./PluginHooks.ts"
import { type Kind, type PluginPackage, readPluginPackage } from "./PluginPackage.ts"

export interface PluginObject {
  readonly id?: unknown
  readonly server: ServerPlugin
}

/** Whether a module's default export is meant for the engine's next generation, which loads the same files. */
export const isNextPlugin = (value: unknown): value is { readonly id: string } =>
  Predicate.isObject(value) &&
  typeof (value as { readonly id?: unknown }).id === "string" &&
  ["effect", "setup"].some((member) => typeof (value as Readonly<Record<string, unknown>>)[member] === "function")

const isPluginObject = (value: Readonly<Record<string, unknown>>) =>
  ["id", "server", "tui"].some((member) => member in value)

/**
 * Fails when the object isn't as it should be. In mode "detect", a module that exports something else gives nothing: it
 * can be a plugin of the older form.
 */
export const readV1Plugin = (
  module: Module,
  spec: string,
  kind: Kind,
  mode: "strict" | "detect" = "strict",
): PluginObject | undefined => {
  const plugin = module["default"]
  if (mode === "detect" && !(Predicate.isObject(plugin) && isPluginObject(plugin))) return undefined
  if (!Predicate.isObject(plugin)) throw new Error(`Plugin ${spec} must default export an object with ${kind}()`)
  for (const member of ["server", "tui"])
    if (member in plugin && typeof plugin[member] !== "function")
      throw new Error(`Plugin ${spec} has invalid ${member} export`)
  if ("server" in plugin && "tui" in plugin)
    throw new Error(`Plugin ${spec} must default export either server() or tui(), not both`)
  if (!("server" in plugin)) throw new Error(`Plugin ${spec} must default export an object with server()`)
  return plugin as unknown as PluginObject
}

export const readPluginId = (id: unknown, spec: string): string | undefined => {
  if (id === undefined) return undefined
  if (typeof id !== "string") throw new Error(`Plugin ${spec} has invalid id type ${typeof id}`)
  if (!id.trim()) throw new Error(`Plugin ${spec} has an empty id`)
  return id.trim()
}

/** A package can leave its id to the name in its manifest. */
export const resolvePluginId = async (
  source: Source,
  spec: string,
  target: string,
  id?: string,
  known?: PluginPackage,
): Promise<string> => {
  if (id) return id
  if (source === "file") throw new Error(`Path plugin ${spec} must export id`)
  const { pkg, json } = known ?? (await readPluginPackage(target))
  const name = json["name"]
  if (typeof name !== "string" || !name.trim()) throw new Error(`Plugin package ${pkg} is missing name`)
  return name.trim()
}
