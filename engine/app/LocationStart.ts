/**
 * Starts those services of a location with its directory that nobody asks for, since they only tell of changes. All others
 * are built when they are first needed. They stay as long as the directory is open.
 */
import { Context, Effect, Layer } from "effect"
import * as Watcher from "../file/watcher/Watcher.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import * as LocationServiceMap from "../project/LocationServiceMap.ts"
import * as ProjectCopy from "../project/worktree/ProjectCopy.ts"

const startedAtOnce = LayerNode.group([Watcher.node, ProjectCopy.refreshNode])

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
      Layer.build(locations.get({ directory: AbsolutePath.make(directory) }, startedAtOnce)),
    )
    const start = Effect.catchCause(InstanceState.get(started), (cause) =>
      Effect.logWarning("location services failed to start", cause),
    )
    return Service.of({ init: () => Effect.asVoid(Effect.forkIn(start, scope, { startImmediately: true })) })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [LocationServiceMap.node] })
