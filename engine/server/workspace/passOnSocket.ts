import * as NodeSocket from "@effect/platform-node/NodeSocket"
import { Effect, Option } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as Socket from "effect/socket/Socket"
import * as WebSocketTracker from "../listener/HttpApiWebSocketTracker.ts"

const lost = new Socket.CloseEvent(1011, "proxy error")
const left = new Socket.CloseEvent(1000)

/** How one side has ended, for the other one. Codes below 1000 and 1005 or 1006 can't be sent. */
const endOf = ({ reason }: Socket.SocketError, otherwise: Socket.CloseEvent) =>
  reason._tag === "SocketCloseError" && (reason.code === 1000 || reason.code >= 1007 || reason.code === 1001)
    ? new Socket.CloseEvent(reason.code, reason.closeReason)
    : otherwise

/** Joins the client's WebSocket to one of another engine, until either side ends it. */
export const passOnSocket = Effect.fnUntraced(
  function* (address: URL, headers: Readonly<Record<string, string>> = {}) {
    const { upgrade, headers: asked } = yield* HttpServerRequest
    const offered = asked["sec-websocket-protocol"]?.split(",").map((name) => name.trim())
    const far = yield* Socket.makeWebSocket(address.href.replace(/^http/, "ws"), { protocols: offered, headers })
    const near = yield* Effect.orDie(upgrade)
    const client = { ...(yield* near.reader), ...(yield* near.writer) }
    const closeWith = (event: Socket.CloseEvent) => Effect.ignore(Effect.timeout(client.write(event), "1 second"))
    const goodbye = WebSocketTracker.SERVER_CLOSING_EVENT
    const tracker = Option.getOrElse(yield* Effect.serviceOption(WebSocketTracker.Service), WebSocketTracker.make)
    const registered = WebSocketTracker.register(client.write(goodbye))
    if (!(yield* Effect.provideService(registered, WebSocketTracker.Service, tracker))) return yield* closeWith(goodbye)

    const engine = yield* Effect.result(Effect.all([far.reader, far.writer]))
    if (engine._tag === "Failure") return yield* closeWith(lost)
    const [{ pull }, { write }] = engine.success
    const toClient = Effect.forever(Effect.flatMap(pull, (messages) => Effect.forEach(messages, client.write)))
    const toEngine = Effect.forever(Effect.flatMap(client.pull, (messages) => Effect.forEach(messages, write)))
    yield* Effect.raceFirst(
      toClient.pipe(Effect.catch((error) => closeWith(Socket.isSocketError(error) ? endOf(error, lost) : left))),
      toEngine.pipe(Effect.ignore, Effect.andThen(Effect.ignore(write(left)))),
    )
  },
  Effect.scoped,
  Effect.orDie,
  Effect.as(HttpServerResponse.empty()),
  Effect.provide(NodeSocket.layerWebSocketConstructor),
)
