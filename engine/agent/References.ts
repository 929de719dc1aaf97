/** Directories outside the project that its configuration names for agents. */
import { Context, Effect, Layer } from "effect"
import * as Config from "../config/Config.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as LocationServiceMap from "../project/LocationServiceMap.ts"
import * as PluginInternal from "./next/PluginInternal.ts"
import * as PluginV2 from "./next/PluginV2.ts"
import * as Registry from "./next/Reference.ts"

/** Agents are told only of those that have a description. */
export type Reference = Pick<Registry.Info, "name" | "path" | "description">

export class Service extends Context.Service<
  Service,
  { readonly list: () => Effect.Effect<ReadonlyArray<Reference>> }
>()("@tessaret/References") {}

const registry = LayerNode.group([PluginInternal.node, PluginV2.node, Registry.node])

const listed = PluginV2.use.wait(PluginV2.ID.make("core/config-reference")).pipe(
  Effect.andThen(Registry.use.list()),
  Effect.catchCause((cause) => Effect.as(Effect.logWarning("references can't be listed", cause), [])),
)

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const locations = yield* LocationServiceMap.Service
    return Service.of({
      list: Effect.fn("References.list")(function* () {
        const { references, reference = {} } = yield* config.get()
        // Each prompt asks, and most folders refer to nothing: there, no registry has to be filled.
        if (Object.keys(references ?? reference).length === 0) return []
        const directory = AbsolutePath.make(yield* InstanceState.directory)
        return yield* Effect.provide(listed, locations.get({ directory }, registry))
      }),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [Config.node, LocationServiceMap.node] })
