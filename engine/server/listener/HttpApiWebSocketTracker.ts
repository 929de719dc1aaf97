/** The WebSockets of one listener, which says goodbye to each of them before it closes. */
import { Context, Effect, Layer, type Scope } from "effect"
import * as Socket from "effect/socket/Socket"
import * as LayerNode from "../../foundation/service/LayerNode.ts"

/** Tells the other side that the server is going away. */
export const SERVER_CLOSING_EVENT = new Socket.CloseEvent(1001, "The server is closing")

type Close = Effect.Effect<unknown, unknown>

export interface Interface {
  /** False once the server closes. Such a connection has to end at once. */
  readonly add: (close: Close) => Effect.Effect<boolean>
  readonly remove: (close: Close) => Effect.Effect<void>
  readonly closeAll: Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/HttpApiWebSocketTracker") {}

const patience = "1 second"

export const make = (): Interface => {
  const open = new Set<Close>()
  let isClosing = false
  return {
    add: (close) =>
      Effect.sync(() => {
        if (!isClosing) open.add(close)
        return !isClosing
      }),
    remove: (close) => Effect.sync(() => void open.delete(close)),
    closeAll: Effect.suspend(() => {
      isClosing = true
      const all = [...open]
      open.clear()
      const closeEach = (close: Close) => Effect.ignoreCause(Effect.timeoutOption(close, patience))
      return Effect.forEach(all, closeEach, { concurrency: "unbounded", discard: true })
    }),
  }
}

export const layer = Layer.sync(Service, make)

export const node = LayerNode.make({ service: Service, layer, deps: [] })

/** For as long as the connection lives. */
export const register = (close: Close): Effect.Effect<boolean, never, Service | Scope.Scope> =>
  Effect.flatMap(Service, ({ add, remove }) => Effect.acquireRelease(add(close), () => remove(close)))
