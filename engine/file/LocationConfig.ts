/** The configuration of locations, for services that are built for one and so know no instance. */
import { Context, Effect, Layer } from "effect"
import * as Config from "../config/Config.ts"
import type * as Location from "../foundation/event/Location.ts"
import { InstanceRef } from "../foundation/instance/InstanceRef.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"

export interface Interface {
  readonly get: (location: Location.Interface) => Effect.Effect<Config.MergedConfig>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/LocationConfig") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    return Service.of({
      get: ({ directory, project, vcs }) => {
        const worktree = project.directory
        const instance = { directory, worktree, project: { id: project.id, worktree, vcs: vcs?.type } }
        return Effect.provideService(config.get(), InstanceRef, instance)
      },
    })
  }),
)

/** One for the process: a location with a configuration of its own would load it, and install its packages, once more. */
export const node = makeGlobalNode({ service: Service, layer, deps: [Config.node] })

export const use = serviceUse(Service)
