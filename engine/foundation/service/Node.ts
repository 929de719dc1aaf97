/**
 * The engine's two kinds of tagged service. Global ones exist once per process; location ones exist once per directory that
 * the engine works in, and may depend on global ones.
 */
import * as LayerNode from "./LayerNode.ts"

export const tags = LayerNode.tags({ global: [], location: ["global"] })

export const makeGlobalNode = tags.make.global
export const makeLocationNode = tags.make.location
