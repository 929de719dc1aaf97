/**
 * The engine's events as the services of a directory publish them: each says in which directory, workspace and project it
 * happened. Whatever the event store delivers is told to the whole process on the `GlobalBus` too; a stored event twice,
 * the second time in the form in which another engine can replay it.
 */
import { Context, Effect, Layer } from "effect"
import { AbsolutePath } from "../database/storedPath.ts"
import { ProjectID } from "../identifier/ProjectID.ts"
import { WorkspaceID } from "../identifier/WorkspaceID.ts"
import { type InstanceContext, InstanceRef, WorkspaceRef } from "../instance/InstanceRef.ts"
import { makeGlobalNode } from "../service/Node.ts"
import { serviceUse } from "../service/serviceUse.ts"
import * as Event from "./Event.ts"
import * as EventV2 from "./EventV2.ts"
import { GlobalBus, type Payload } from "./GlobalBus.ts"
import type * as Location from "./Location.ts"

export class Service extends Context.Service<Service, EventV2.Interface>()("@tessaret/EventV2Bridge") {}

const locationOf = ({ directory, worktree, project }: InstanceContext, workspaceID?: string): Location.Info => ({
  directory: AbsolutePath.make(directory),
  ...(workspaceID !== undefined && { workspaceID: WorkspaceID.make(workspaceID) }),
  project: { id: ProjectID.make(project.id), directory: AbsolutePath.make(worktree) },
})

const payloadsOf = ({ id, type, data, durable }: Event.Envelope): ReadonlyArray<Payload> => {
  const plain = { id, type, properties: data }
  if (!durable) return [plain]
  const { aggregateID, seq, version } = durable
  return [plain, { type: "sync", syncEvent: { id, type: Event.versionedType(type, version), seq, aggregateID, data } }]
}

const mirror = Effect.fnUntraced(function* (event: Event.Envelope) {
  const instance = yield* InstanceRef
  const directory = event.location?.directory ?? instance?.directory
  const workspace = (yield* WorkspaceRef) ?? event.location?.workspaceID
  const origin = {
    ...(directory !== undefined && { directory }),
    ...(instance && { project: instance.project.id }),
    ...(workspace !== undefined && { workspace }),
  }
  for (const payload of payloadsOf(event)) GlobalBus.emit("event", { ...origin, payload })
})

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2.Service
    yield* Effect.asVoid(Effect.acquireRelease(events.listen(mirror), (remove) => remove))
    return Service.of({
      ...events,
      publish: Effect.fnUntraced(function* (definition, data, options = {}) {
        const instance = yield* InstanceRef
        if (options.location || !instance) return yield* events.publish(definition, data, options)
        const location = locationOf(instance, yield* WorkspaceRef)
        return yield* events.publish(definition, data, { ...options, location })
      }),
    })
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [EventV2.node] })

export const use = serviceUse(Service)
