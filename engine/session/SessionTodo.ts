/** The task list of each session. */
import { Context, Effect, Layer } from "effect"
import * as Database from "../foundation/database/Database.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as TodoList from "./TodoList.ts"

export { Definitions, Todo, Updated, type UpdateInput } from "./TodoList.ts"

export class Service extends Context.Service<Service, TodoList.Interface>()("@tessaret/SessionTodo") {}

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const events = yield* EventV2Bridge.Service
    const list = TodoList.make(yield* Database.Service, (update) => events.publish(TodoList.Updated, update))
    return Service.of({
      update: Effect.fn("Todo.update")(list.update),
      get: Effect.fn("Todo.get")(list.get),
    })
  }),
)

/**
 * Names both services that the layer asks for while it is built. Another one used there must be
 * added here.
 */
export const node = makeGlobalNode({ service: Service, layer, deps: [Database.node, EventV2Bridge.node] })

export const use = serviceUse(Service)
