/**
 * Fills the registries of a location: agents, models, integrations, commands, skills and references. They stay empty where
 * nobody names this node, and whoever reads one of them waits first:
 *
 *     yield* PluginInternal.use.ready()
 *     const { info } = yield* AgentV2.use.select(session.agent)
 */
import { Context, type Effect } from "effect"
import { serviceUse } from "../../foundation/service/serviceUse.ts"

export interface Interface {
  /** Until all plugins have registered what they have, those of the configuration too. Never fails. */
  readonly ready: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("plugin-internal") {}

export const use = serviceUse(Service)
