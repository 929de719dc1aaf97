/** Directories outside the project that its configuration names for agents. Where nobody looks for them, there are none. */
import { Context, Effect, Layer } from "effect"
import * as LayerNode from "../foundation/service/LayerNode.ts"

export interface Reference {
  readonly name: string
  readonly path: string
  /** Agents are told only of those that have one. */
  readonly description?: string | undefined
}

export class Service extends Context.Service<
  Service,
  { readonly list: () => Effect.Effect<ReadonlyArray<Reference>> }
>()("@tessaret/References") {}

export const layer = Layer.succeed(Service, { list: () => Effect.succeed([]) })

export const node = LayerNode.make({ service: Service, layer, deps: [] })
