import { Effect } from "effect"
import * as Auth from "../foundation/credential/Auth.ts"
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import { pluginSpecifier } from "../package/PluginSpecifier.ts"
import * as ConfigPaths from "./ConfigPaths.ts"
import { deriveKeys } from "./deriveKeys.ts"
import type * as ConfigV1 from "./document/ConfigV1.ts"
import { loadGlobal } from "./GlobalConfig.ts"
import { type Installation, type Installations, installDependencies } from "./installDependencies.ts"
import { type Layer, type MergedConfig, mergeLayer } from "./MergedConfig.ts"
import { loadLayers } from "./mergeOrder.ts"
import { loadWellKnownServers } from "./RemoteConfig.ts"
import { surroundingsOf } from "./surroundings.ts"

/** What an organisation manages for the user. */
export interface ConsoleState {
  readonly consoleManagedProviders: ReadonlyArray<string>
  readonly activeOrgName?: string
  readonly switchableOrgCount: number
}

export interface State {
  readonly config: MergedConfig
  /** What it was merged from. */
  readonly layers: ReadonlyArray<Layer>
  readonly directories: ReadonlyArray<string>
  /** The installations that the load started, one for each directory. */
  readonly deps: ReadonlyArray<Installation>
  readonly consoleState: ConsoleState
}

const consoleStateOf = (layers: ReadonlyArray<Layer>): ConsoleState => {
  const managed = layers.filter(({ managesProviders }) => managesProviders)
  return {
    consoleManagedProviders: managed.flatMap(({ config }) => Object.keys(config.provider ?? {})),
    switchableOrgCount: 0,
  }
}

/** Reads and merges everything that applies to a directory. One layer that can't be loaded fails it all. */
export const loadInstanceState = Effect.fn("Config.loadInstanceState")(function* (
  instance: InstanceContext,
  global: Effect.Effect<ConfigV1.Info>,
  installations: Installations,
) {
  const auth = yield* Auth.Service
  const servers = yield* loadWellKnownServers(yield* auth.all())
  const directories = yield* Effect.orDie(ConfigPaths.directories(instance.directory, instance.worktree))
  const layers = yield* loadLayers({
    instance,
    directories,
    servers,
    // The kept global configuration was read without the tokens.
    global: yield* Object.keys(servers.env).length > 0 ? loadGlobal(servers.env) : global,
  })
  const merged = layers.reduce(mergeLayer(instance), { agent: {}, mode: {}, plugin: [] })
  const plugins = (merged.plugin ?? []).map(pluginSpecifier)
  const state: State = {
    config: deriveKeys(merged, yield* surroundingsOf(merged)),
    layers,
    directories,
    deps: yield* Effect.forEach(directories, (path) => installDependencies(installations, path, plugins)),
    consoleState: consoleStateOf(layers),
  }
  return state
})
