/** Environment variables as one instance sees them: a copy of the process's own, free to change. */
import { Context, Effect, Layer } from "effect"
import * as InstanceState from "./InstanceState.ts"
import * as LayerNode from "../service/LayerNode.ts"
import { serviceUse } from "../service/serviceUse.ts"

export type Variables = Record<string, string | undefined>

export interface Interface {
  readonly get: (name: string) => Effect.Effect<string | undefined>
  /** The instance's variables themselves: a change to them is a change for the whole instance. */
  readonly all: () => Effect.Effect<Variables>
  readonly set: (name: string, value: string) => Effect.Effect<void>
  readonly remove: (name: string) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Env") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const state = yield* InstanceState.make(() => Effect.sync((): Variables => ({ ...process.env })))
    return Service.of({
      get: Effect.fn("Env.get")((name) => InstanceState.use(state, (variables) => variables[name])),
      all: Effect.fn("Env.all")(() => InstanceState.get(state)),
      set: Effect.fn("Env.set")((name, value) =>
        InstanceState.use(state, (variables) => {
          variables[name] = value
        }),
      ),
      remove: Effect.fn("Env.remove")((name) =>
        InstanceState.use(state, (variables) => {
          delete variables[name]
        }),
      ),
    })
  }),
)

export const node = LayerNode.make({ service: Service, layer, deps: [] })

export const use = serviceUse(Service)
