/** The task list of each session, for the newer generation. Both see the same lists. */
import { Context, Effect, Layer } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Location from "../../foundation/event/Location.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as TodoList from "../TodoList.ts"

export class Service extends Context.Service<Service, TodoList.Interface>()("@tessaret/v2/SessionTodo") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2.Service
    const here = Effect.provideService(Location.Service, yield* Location.Service)
    const list = TodoList.make(yield* Database.Service, (update) => here(events.publish(TodoList.Updated, update)))
    return Service.of({
      update: Effect.fn("SessionTodo.update")(list.update),
      get: Effect.fn("SessionTodo.get")(list.get),
    })
  }),
)

export const node = makeLocationNode({ service: Service, layer, deps: [Database.node, EventV2.node, Location.node] })

export const use = serviceUse(Service)
