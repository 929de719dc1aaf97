/** Directories outside the project that its configuration names for agents. */
import { Context, Effect, Layer } from "effect"
import * as Config from "../config/Config.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import * as LocationServiceMap from "../project/LocationServiceMap.ts"
import type * as Registry from "./next/Reference.ts"

/** Agents are told only of those that have a description. */
export type Reference = Pick<Registry.Info, "name" | "path" | "description">

export class Service extends Context.Service<
  Service,
  { readonly list: () => Effect.Effect<ReadonlyArray<Reference>> }
>()("@tessaret/References") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const locations = yield* LocationServiceMap.Service
    return Service.of({
      list: Effect.fn("References.list")(function* () {
        const { references, reference = {} } = yield* config.get()
        // Each prompt asks, and most folders refer to nothing: there, no registry has to be loaded and filled.
        if (Object.keys(references ?? reference).length === 0) return []
        const directory = AbsolutePath.make(yield* InstanceState.directory)
        const { listReferences } = yield* Effect.promise(() => import("./next/listReferences.ts"))
        return yield* Effect.provideService(listReferences({ directory }), LocationServiceMap.Service, locations)
      }),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [Config.node, LocationServiceMap.node] })
