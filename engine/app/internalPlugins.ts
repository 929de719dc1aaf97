/** The plugins that come with the engine, in load order. */
import * as InternalPlugins from "../plugin/InternalPlugins.ts"

export const internalPlugins = InternalPlugins.layerOf(() => [])
