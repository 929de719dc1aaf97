/** The plugins of a location, one for each id. Each has a scope of its own, in which everything lives that it registers. */
import { Context, Deferred, Effect, Exit, Layer, Scope } from "effect"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Location from "../../foundation/event/Location.ts"
import * as SkillV2 from "../../file/skill/SkillV2.ts"
import * as KeyedMutex from "../../foundation/lock/KeyedMutex.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as State from "../../foundation/State.ts"
import * as AISDK from "../../provider/next/AISDK.ts"
import * as CatalogV2 from "../../provider/next/CatalogV2.ts"
import * as Integration from "../../provider/next/Integration.ts"
import * as AgentV2 from "./AgentV2.ts"
import * as CommandV2 from "./CommandV2.ts"

import type { Plugin, PluginHost } from "./PluginHost.ts"
import * as Reference from "./Reference.ts"
import { PluginAdded, PluginID } from "./registryEvents.ts"

export const ID = PluginID
export type ID = typeof ID.Type

export { PluginAdded as Added }

export interface Interface {
  /** Takes the place of the plugin that had the id. Fails as the plugin itself does. */
  readonly add: (id: ID, effect: Plugin["effect"]) => Effect.Effect<void, unknown>
  readonly remove: (id: ID) => Effect.Effect<void>
  /** Until what the plugin registers can be read. Fails as its last start did. */
  readonly wait: (id: ID) => Effect.Effect<void, unknown>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Plugin") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2.Service
    const aisdk = yield* AISDK.Service
    const here = Effect.provideService(Location.Service, yield* Location.Service)
    const plugins = yield* Scope.make()
    const locks = KeyedMutex.makeUnsafe<ID>()
    const loading = new Set<ID>()
    const active = new Map<ID, Scope.Closeable>()
    const outcomes = new Map<ID, Deferred.Deferred<void, unknown>>()

    const outcomeOf = (id: ID) => {
      const outcome = outcomes.get(id) ?? Deferred.makeUnsafe<void, unknown>()
      outcomes.set(id, outcome)
      return outcome
    }
    /** Who waits already goes on waiting. */
    const forgetOutcome = (id: ID) => {
      if (Deferred.isDoneUnsafe(outcomeOf(id))) outcomes.delete(id)
    }

    const close = Effect.fnUntraced(function* (id: ID) {
      const scope = active.get(id)
      active.delete(id)
      if (scope) yield* Effect.ignoreCause(Scope.close(scope, Exit.void))
    })

    const start = Effect.fnUntraced(function* (id: ID, effect: Plugin["effect"]) {
      yield* close(id)
      const scope = yield* Scope.fork(plugins)
      yield* Effect.suspend(() => effect(host)).pipe(
        Scope.provide(scope),
        Effect.withSpan("Plugin.load", { attributes: { "plugin.id": id } }),
        Effect.onError((cause) => Scope.close(scope, Exit.failCause(cause))),
      )
      active.set(id, scope)
      yield* here(events.publish(PluginAdded, { id }))
    })

    const add: Interface["add"] = Effect.fn("Plugin.add")(function* (id, effect) {
      if (loading.has(id)) return yield* Effect.die(new Error(`Plugin load cycle detected for ${id}`))
      yield* Effect.suspend(() => {
        loading.add(id)
        forgetOutcome(id)
        const outcome = outcomeOf(id)
        return start(id, effect).pipe(
          Effect.andThen(State.afterwards(Effect.asVoid(Deferred.succeed(outcome, undefined)))),
          Effect.onError((cause) => Deferred.failCause(outcome, cause)),
          Effect.ensuring(Effect.sync(() => loading.delete(id))),
        )
      }).pipe(State.batch, locks.withLock(id))
    })

    const remove: Interface["remove"] = Effect.fn("Plugin.remove")(function* (id) {
      if (loading.has(id)) return yield* Effect.die(new Error(`Cannot remove plugin ${id} while it is loading`))
      yield* Effect.suspend(() => {
        forgetOutcome(id)
        return close(id)
      }).pipe(State.batch, locks.withLock(id))
    })

    const host: PluginHost = {
      options: {},
      agent: yield* AgentV2.Service,
      catalog: yield* CatalogV2.Service,
      command: yield* CommandV2.Service,
      integration: yield* Integration.Service,
      reference: yield* Reference.Service,
      skill: yield* SkillV2.Service,
      aisdk: aisdk.hook,
      events,
      plugin: { add: ({ id, effect }) => add(ID.make(id), effect), remove: (id) => remove(ID.make(id)) },
    }

    yield* Effect.addFinalizer((exit) => State.batch(Scope.close(plugins, exit)))
    return Service.of({
      add,
      remove,
      wait: Effect.fn("Plugin.wait")((id) => Effect.suspend(() => Deferred.await(outcomeOf(id)))),
    })
  }),
)

export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [
    AgentV2.node,
    AISDK.node,
    CatalogV2.node,
    CommandV2.node,
    Integration.node,
    Reference.node,
    SkillV2.node,
    EventV2.node,
    Location.node,
  ],
})

export const use = serviceUse(Service)
