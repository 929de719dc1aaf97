/** One HTTP server on one port. It belongs to the scope in which it starts. */
import * as NodeHttpServer from "@effect/platform-node/NodeHttpServer"
import { Effect } from "effect"
import { createServer, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import type { CorsOptions } from "../access/isAllowedCorsOrigin.ts"
import * as ServerAuth from "../access/ServerAuth.ts"
import * as ServerLife from "../event/ServerLife.ts"
import { disposeMiddleware } from "../instance/afterResponse.ts"
import { makeHandler } from "../routes.ts"
import { announce, type AnnounceOptions } from "./announce.ts"
import * as WebSocketTracker from "./HttpApiWebSocketTracker.ts"

export interface ListenOptions extends CorsOptions, AnnounceOptions {
  /** 0 for the usual one, or any that is free. */
  readonly port: number
}

export interface Running {
  readonly port: number
  /** Asks long answers to end, and is no longer found. What is then still under way gets a second. */
  readonly prepareToStop: Effect.Effect<void>
  readonly closeConnections: Effect.Effect<void>
}

const grace = "1 second"

export const listenOn = Effect.fnUntraced(function* (options: ListenOptions) {
  const { hostname, port, cors } = options
  const life = ServerLife.make()
  const sockets = WebSocketTracker.make()
  const { answer } = yield* makeHandler({ auth: yield* ServerAuth.settings, hostname, cors })
  const http: Server = createServer()
  const server = yield* NodeHttpServer.make(() => http, { host: hostname, port, gracefulShutdownTimeout: grace })
  yield* server
    .serve(answer, disposeMiddleware)
    .pipe(Effect.provideService(ServerLife.ServerLife, life), Effect.provideService(WebSocketTracker.Service, sockets))
  const bound = (http.address() as AddressInfo).port
  const { withdraw } = yield* announce(options, bound)
  const running: Running = {
    port: bound,
    prepareToStop: Effect.andThen(withdraw, Effect.sync(life.stop)),
    closeConnections: Effect.andThen(
      Effect.sync(() => http.closeAllConnections()),
      sockets.closeAll,
    ),
  }
  return running
})
