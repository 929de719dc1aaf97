/** Starts a loaded plugin. */
import { Predicate } from "effect"
import type { Module } from "./loadModule.ts"
import type { Hooks, PluginInput, ServerPlugin } from "./PluginHooks.ts"
import type { Loaded } from "./PluginLoader.ts"
import { isNextPlugin, readPluginId, readV1Plugin, resolvePluginId } from "./PluginModule.ts"

export const getServerPlugin = (value: unknown): ServerPlugin | undefined => {
  const server = Predicate.isObject(value) ? value["server"] : value
  return typeof server === "function" ? (server as ServerPlugin) : undefined
}

/** Older plugins export server functions and nothing else, under any names and sometimes under two. */
export const getLegacyPlugins = (module: Module): ReadonlyArray<ServerPlugin> => {
  const names = Object.keys(module).toSorted()
  return [...new Set(names.map((name) => module[name]))].map((value) => {
    const server = getServerPlugin(value)
    if (!server) throw new TypeError("Plugin export is not a function")
    return server
  })
}

const serversOf = async ({ mod, spec, source, target, pkg }: Loaded): Promise<ReadonlyArray<ServerPlugin>> => {
  if (isNextPlugin(mod["default"])) return []
  const plugin = readV1Plugin(mod, spec, "server", "detect")
  if (!plugin) return getLegacyPlugins(mod)
  await resolvePluginId(source, spec, target, readPluginId(plugin.id, spec), pkg)
  return [(input, options) => plugin.server(input, options)]
}

/** Appends the hooks of each function that succeeds; the first that fails ends it. A plugin may have no hooks at all. */
export const applyPlugin = async (loaded: Loaded, input: PluginInput, hooks: Array<Hooks>): Promise<void> => {
  for (const server of await serversOf(loaded)) hooks.push((await server(input, loaded.options)) ?? {})
}
