/** One HTTP server on one port. It belongs to the scope in which it starts. */
import * as NodeHttpServer from "@effect/platform-node/NodeHttpServer"
import { Effect } from "effect"
import { createServer, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import type { CorsOptions } from "../access/isAllowedCorsOrigin.ts"
import * as ServerAuth from "../access/ServerAuth.ts"
import { disposeMiddleware } from "../instance/afterResponse.ts"
import { makeHandler } from "../routes.ts"
import * as ServerLife from "../event/ServerLife.ts"

export interface ListenOptions extends CorsOptions {
  readonly hostname: string
  /** 0 for the usual one, or any that is free. */
  readonly port: number
}

export interface Running {
  readonly port: number
  /** Asks long answers to end. What is then still under way gets a second. */
  readonly prepareToStop: Effect.Effect<void>
  readonly closeConnections: Effect.Effect<void>
}

const grace = "1 second"

export const listenOn = Effect.fnUntraced(function* ({ hostname, port, cors }: ListenOptions) {
  const life = ServerLife.make()
  const { answer } = yield* makeHandler({ auth: yield* ServerAuth.settings, hostname, cors })
  const http: Server = createServer()
  const server = yield* NodeHttpServer.make(() => http, { host: hostname, port, gracefulShutdownTimeout: grace })
  yield* Effect.provideService(server.serve(answer, disposeMiddleware), ServerLife.ServerLife, life)
  const running: Running = {
    port: (http.address() as AddressInfo).port,
    prepareToStop: Effect.sync(life.stop),
    closeConnections: Effect.sync(() => http.closeAllConnections()),
  }
  return running
})
