/**
 * Starts the services of a location with its directory, and keeps them as long as that is open. Without it nobody would ask
 * for those that only tell of changes.
 */
import { Context, Effect, Layer } from "effect"
import * as Watcher from "../file/watcher/Watcher.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import * as LocationServiceMap from "../project/LocationServiceMap.ts"

export interface Interface {
  /** Doesn't wait until they are there. */
  readonly init: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/LocationStart") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const locations = yield* LocationServiceMap.Service
    const scope = yield* Effect.scope
    const started = yield* InstanceState.make(({ directory }) =>
      Layer.build(locations.get({ directory: AbsolutePath.make(directory) }, Watcher.node)),
    )
    const start = Effect.catchCause(InstanceState.get(started), (cause) =>
      Effect.logWarning("location services failed to start", cause),
    )
    return Service.of({ init: () => Effect.asVoid(Effect.forkIn(start, scope, { startImmediately: true })) })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [LocationServiceMap.node] })
