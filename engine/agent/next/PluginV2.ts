/** The plugins of a location, one for each id. Each has a scope of its own, in which everything lives that it registers. */
import { Context, type Effect, Schema } from "effect"
import * as Event from "../../foundation/event/Event.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import type { Plugin } from "./PluginHost.ts"

export const ID = Schema.String.pipe(Schema.brand("PluginV2.ID"))
export type ID = typeof ID.Type

export const Added = Event.define({ type: "plugin.added", schema: { id: ID } })
export const Definitions = Event.inventory(Added)

export interface Interface {
  /** Takes the place of the plugin that had the id. Fails as the plugin itself does. */
  readonly add: (id: ID, effect: Plugin["effect"]) => Effect.Effect<void, unknown>
  readonly remove: (id: ID) => Effect.Effect<void>
  /** Until what the plugin registers can be read. Fails as its last start did. */
  readonly wait: (id: ID) => Effect.Effect<void, unknown>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Plugin") {}

export const use = serviceUse(Service)
