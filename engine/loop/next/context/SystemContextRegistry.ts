/** What system prompts of a location say about the surroundings. Each entry is there as long as whoever registered it. */
import { Context, Effect, Layer, type Scope } from "effect"
import { makeLocationNode } from "../../../foundation/service/Node.ts"
import { serviceUse } from "../../../foundation/service/serviceUse.ts"
import * as SystemContext from "../../../session/next/SystemContext.ts"

export interface Entry {
  readonly key: string
  readonly load: Effect.Effect<SystemContext.SystemContext>
}

export interface Interface {
  readonly register: (entry: Entry) => Effect.Effect<Entry, never, Scope.Scope>
  /** By the keys of the entries. */
  readonly load: () => Effect.Effect<SystemContext.SystemContext>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/SystemContextRegistry") {}

export const layer = Layer.sync(Service, () => {
  const entries = new Map<string, Entry>()
  const add = (entry: Entry) =>
    Effect.suspend(() => {
      if (entries.has(entry.key)) return Effect.die(new Error(`Duplicate system context entry key: ${entry.key}`))
      entries.set(entry.key, entry)
      return Effect.succeed(entry)
    })
  return {
    register: Effect.fn("SystemContextRegistry.register")((entry) =>
      Effect.acquireRelease(add(entry), ({ key }) => Effect.sync(() => entries.delete(key))),
    ),
    load: Effect.fn("SystemContextRegistry.load")(() => {
      const sorted = [...entries.values()].toSorted((one, other) => (one.key < other.key ? -1 : 1))
      const loads = sorted.map(({ load }) => load)
      return Effect.map(Effect.all(loads, { concurrency: "unbounded" }), SystemContext.combine)
    }),
  }
})

export const node = makeLocationNode({ service: Service, layer, deps: [] })

export const use = serviceUse(Service)
