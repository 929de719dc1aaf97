/**
 * The services that exist once for each location. They are built when somebody first asks for them, shared by all who do,
 * and closed when nobody has needed them for an hour.
 *
 *     Effect.provide(answer, LocationServiceMap.get(location, LayerNode.group([Permission.node, Question.node])))
 */
import { Context, Effect, Layer } from "effect"
import type * as Location from "../foundation/event/Location.ts"
import { type Node, unbound } from "../foundation/service/LayerNode.ts"
import { tags } from "../foundation/service/Node.ts"

export interface Interface {
  /** Those of the location's services that the nodes stand for. */
  readonly get: <ROut>(location: Location.Ref, wanted: Node<ROut, unknown>) => Layer.Layer<ROut>
  /** Closes the services of a location; the next one who asks gets new ones. */
  readonly invalidate: (location: Location.Ref) => Effect.Effect<void>
  /** Something is still at work there: the hour begins anew. */
  readonly touch: (location: Location.Ref) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/example/LocationServiceMap") {}

export const get = <ROut>(location: Location.Ref, wanted: Node<ROut, unknown>): Layer.Layer<ROut, never, Service> =>
  Layer.unwrap(Service.use((map) => Effect.succeed(map.get(location, wanted))))

/** Filled by whichever graph holds it. */
export const node = unbound(Service, tags.values.global)
