/** What a program asks of the terminal interface, and what that answers. One for the whole process. */
import { Context, Effect, Layer, Queue, Schema } from "effect"
import { makeGlobalNode } from "../../../foundation/service/Node.ts"

export const TuiRequest = Schema.Struct({ path: Schema.String, body: Schema.Json }).annotate({
  identifier: "TuiRequest",
})
export type TuiRequest = typeof TuiRequest.Type

export interface Interface {
  /** Each goes to the one who has waited longest, and still waits. */
  readonly requests: Queue.Queue<TuiRequest>
  /** The latest, as long as nobody takes them. */
  readonly responses: Queue.Queue<Schema.Json>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/TuiControl") {}

const maxResponses = 1000

export const layer = Layer.effect(
  Service,
  Effect.all({
    requests: Queue.unbounded<TuiRequest>(),
    responses: Queue.sliding<Schema.Json>(maxResponses),
  }),
)

export const node = makeGlobalNode({ service: Service, layer, deps: [] })
