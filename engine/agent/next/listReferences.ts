import { Effect } from "effect"
import type * as Location from "../../foundation/event/Location.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import * as LocationServiceMap from "../../project/LocationServiceMap.ts"
import * as PluginInternal from "./PluginInternal.ts"
import * as PluginV2 from "./PluginV2.ts"
import * as Reference from "./Reference.ts"

const registry = LayerNode.group([PluginInternal.node, PluginV2.node, Reference.node])

/** What the configuration of a location refers to. */
export const listReferences = (location: Location.Ref) =>
  PluginV2.use.wait(PluginV2.ID.make("core/config-reference")).pipe(
    Effect.andThen(Reference.use.list()),
    Effect.catchCause((cause) => Effect.as(Effect.logWarning("references can't be listed", cause), [])),
    Effect.provide(LocationServiceMap.get(location, registry)),
  )
