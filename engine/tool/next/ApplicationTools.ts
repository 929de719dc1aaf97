/** Tools that the application adds for the agents of every location. They stay. */
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import { type Registrations, registrationsOf, type Tools } from "./registrations.ts"

export interface Interface {
  /** A tool of the same name gives way. */
  readonly register: (tools: Tools) => Effect.Effect<void>
  readonly entries: () => Effect.Effect<Registrations>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/ApplicationTools") {}

export const layer = Layer.sync(Service, () => {
  let entries: Registrations = new Map()
  return {
    register: Effect.fn("ApplicationTools.register")((tools) =>
      Effect.sync(() => {
        entries = new Map([...entries, ...registrationsOf(tools)])
      }),
    ),
    entries: Effect.fn("ApplicationTools.entries")(() => Effect.sync(() => entries)),
  }
})

export const node = makeGlobalNode({ service: Service, layer, deps: [] })

export const use = serviceUse(Service)
