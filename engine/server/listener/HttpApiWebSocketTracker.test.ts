import * as NodeHttpServer from "@effect/platform-node/NodeHttpServer"
import { Effect } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { expect, it } from "vitest"
import * as WebSocketTracker from "./HttpApiWebSocketTracker.ts"

const { register, SERVER_CLOSING_EVENT } = WebSocketTracker

/** Stays until the other side goes, if it may. */
const conversation = Effect.gen(function* () {
  const socket = yield* Effect.flatMap(HttpServerRequest, ({ upgrade }) => upgrade)
  const { pull } = yield* socket.reader
  const { write } = yield* socket.writer
  const sayGoodbye = write(SERVER_CLOSING_EVENT)
  if (yield* register(sayGoodbye)) yield* write("welcome")
  else yield* sayGoodbye
  yield* Effect.ignore(Effect.forever(pull))
  return HttpServerResponse.empty()
}).pipe(Effect.scoped)

it("every connection hears that the server goes, even one that comes too late", () =>
  Effect.gen(function* () {
    const tracker = WebSocketTracker.make()
    const http = createServer()
    const server = yield* NodeHttpServer.make(() => http, { host: "127.0.0.1", port: 0 })
    yield* Effect.provideService(server.serve(conversation), WebSocketTracker.Service, tracker)
    const connect = () => {
      const socket = new WebSocket(`ws://127.0.0.1:${(http.address() as AddressInfo).port}`)
      const closed = once(socket, "close").then(([event]) => (event as CloseEvent).code)
      return { welcome: once(socket, "message"), closed }
    }
    const early = [connect(), connect()]
    yield* Effect.promise(() => Promise.all(early.map(({ welcome }) => welcome)))
    yield* tracker.closeAll
    const all = [...early, connect()].map(({ closed }) => closed)
    expect(yield* Effect.promise(() => Promise.all(all))).toEqual([1001, 1001, 1001])
  }).pipe(Effect.scoped, Effect.runPromise))
