/** What all layers together say. */
import type { InstanceContext } from "../foundation/instance/InstanceRef.ts"
import { deduplicatePluginOrigins, type PluginOrigin, pluginScopeForSource } from "./ConfigPlugin.ts"
import type * as ConfigV1 from "./document/ConfigV1.ts"
import { mergeConfigConcatArrays } from "./mergeConfig.ts"

/** `plugin` repeats the specifications of the origins. */
export interface MergedConfig extends ConfigV1.Info {
  /** In load order, one for each plugin. Never written to a file. */
  readonly plugin_origins?: ReadonlyArray<PluginOrigin>
}

export interface Layer {
  /** The file, directory or address that it came from. */
  readonly source: string
  readonly config: ConfigV1.Info
  /** Told by the source unless given. */
  readonly scope?: PluginOrigin["scope"]
  /** False for a layer whose plugins don't count as anybody's wish. */
  readonly recordsPlugins?: boolean
  /** True when the user can't change the providers that the layer defines. */
  readonly managesProviders?: boolean
}

/** Lays a layer over what was merged before it. */
export const mergeLayer =
  (instance: InstanceContext) =>
  (merged: MergedConfig, { source, config, scope, recordsPlugins = true }: Layer): MergedConfig => {
    const result = mergeConfigConcatArrays(merged, config)
    if (!recordsPlugins) return result
    const origin = { source, scope: scope ?? pluginScopeForSource(source, instance) }
    const added = config.plugin?.map((spec) => ({ spec, ...origin })) ?? []
    const origins = deduplicatePluginOrigins([...(merged.plugin_origins ?? []), ...added])
    return { ...result, plugin: origins.map(({ spec }) => spec), plugin_origins: origins }
  }
