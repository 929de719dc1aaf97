/**
 * The durable events that the engine knows. The store takes no others, for it couldn't read them back. The application
 * lists the inventories of its subsystems here; a test hands in those that it needs:
 *
 *     LayerNode.compile(EventV2.node, [[DurableEvents.node, DurableEvents.layerOf(SessionEvent.Definitions)]])
 */
import { Context, Layer } from "effect"
import { unbound } from "../service/LayerNode.ts"
import { tags } from "../service/Node.ts"
import * as Event from "./Event.ts"

/** Definitions by their versioned type. */
export type Definitions = ReadonlyMap<string, Event.DurableDefinition>

export class Service extends Context.Service<Service, Definitions>()("@tessaret/DurableEvents") {}

/** Plain events among the definitions are passed over. */
export const layerOf = (...inventories: ReadonlyArray<ReadonlyArray<Event.Definition>>) =>
  Layer.sync(Service, () => Event.durable(inventories.flat()))

export const node = unbound(Service, tags.values.global)
