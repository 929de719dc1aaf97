/**
 * The engine's only entrance. It answers over HTTP, on any number of ports, and the same requests inside the process.
 *
 *     const Server = makeServer(AppLayer)
 *     const listener = await Server.listen({ hostname: "127.0.0.1", port: 4096 })
 *     await listener.stop()
 */
import { isIPv6 } from "node:net"
import * as NodeHttpServer from "@effect/platform-node/NodeHttpServer"
import { Cause, Effect, Exit, Layer, Scope } from "effect"
import * as HttpEffect from "effect/http/HttpEffect"
import * as UrlParams from "effect/http/UrlParams"
import { memoMap } from "../foundation/service/memoMap.ts"
import * as InstanceStore from "../project/InstanceStore.ts"
import { AUTH_TOKEN_QUERY } from "./access/credentialIn.ts"
import * as ServerAuth from "./access/ServerAuth.ts"
import { disposeMiddleware } from "./instance/afterResponse.ts"
import { type ListenOptions, listenOn, type Running } from "./listener/listen.ts"
import * as WebSocketTracker from "./listener/HttpApiWebSocketTracker.ts"
import { makeHandler } from "./routes.ts"

export type { ListenOptions } from "./listener/listen.ts"

export interface Listener {
  readonly hostname: string
  readonly port: number
  readonly url: URL
  /** Waits a second for what is under way, unless it is told to close all connections. Never fails. */
  readonly stop: (close?: boolean) => Promise<void>
}

/** Takes requests inside the process, for as long as that lives. */
export interface Application {
  readonly fetch: (request: Request) => Promise<Response>
  readonly request: (input: Request | URL | string, init?: RequestInit) => Promise<Response>
}

export interface Server {
  readonly listen: (options: ListenOptions) => Promise<Listener>
  /** Of the listener that started last, while it runs. */
  readonly url: () => URL | undefined
  readonly Default: () => Application
  /** Describes everything that the server answers. */
  readonly openapi: () => Promise<object>
}

/** What the routes ask for. */
export type Services = Exclude<
  Effect.Services<ReturnType<typeof makeHandler>>,
  Layer.Success<typeof NodeHttpServer.layerHttpServices> | Scope.Scope
>

const usualPort = 4096

const addressOf = (hostname: string, port: number) => {
  const url = new URL("http://localhost")
  // The colons of "::1" would otherwise begin a port.
  url.hostname = isIPv6(hostname) ? `[${hostname}]` : hostname
  url.port = `${port}`
  return url
}

/** An own error of the system says more than its wrapping. */
const reasonOf = (error: unknown) => (error instanceof Error && error.cause instanceof Error ? error.cause : error)

/** Traces show the addresses of requests, which may hold the password. */
const redactedNames = Layer.succeed(UrlParams.CurrentRedactedNames, [
  ...UrlParams.CurrentRedactedNames.defaultValue(),
  AUTH_TOKEN_QUERY,
])

/** Listeners and requests inside the process share one set of the services. */
export const makeServer = <E>(services: Layer.Layer<Services | InstanceStore.Service, E>, memo = memoMap): Server => {
  const all = Layer.mergeAll(services, NodeHttpServer.layerHttpServices, redactedNames)
  let listeners = 0
  let current: URL | undefined

  /** Whatever the work opens, and the services that it uses, belong to the scope. A failure leaves nothing open. */
  const open = async <A, E2>(work: Effect.Effect<A, E2, Layer.Success<typeof all> | Scope.Scope>) => {
    const scope = Scope.makeUnsafe()
    const exit = await Layer.buildWithMemoMap(all, memo, scope).pipe(
      Effect.flatMap((context) => Effect.provideContext(work, context)),
      Scope.provide(scope),
      Effect.runPromiseExit,
    )
    if (Exit.isSuccess(exit)) return { scope, running: exit.value }
    await Effect.runPromiseExit(Scope.close(scope, exit))
    throw reasonOf(Cause.squash(exit.cause))
  }

  /** Directories stay open between requests, and the process may go on without any. */
  const closeDirectoriesAtLast = Effect.acquireRelease(
    Effect.sync(() => listeners++),
    () => Effect.suspend(() => (--listeners === 0 ? InstanceStore.use.disposeAll() : Effect.void)),
  )

  const start = (options: ListenOptions) => open(Effect.andThen(closeDirectoriesAtLast, listenOn(options)))

  const startAnywhere = (options: ListenOptions) =>
    start({ ...options, port: usualPort }).catch(() => start({ ...options, port: 0 }))

  const stopper = (scope: Scope.Closeable, { prepareToStop, closeConnections }: Running, url: URL) => {
    let stopped: Promise<unknown> | undefined
    return async (close = false) => {
      await Effect.runPromise(prepareToStop)
      if (close) await Effect.runPromise(closeConnections)
      await (stopped ??= Effect.runPromiseExit(Scope.close(scope, Exit.void)))
      if (current === url) current = undefined
    }
  }

  const answerInside = Effect.gen(function* () {
    const handler = yield* makeHandler({ auth: yield* ServerAuth.settings })
    // Nobody can open a WebSocket from inside.
    const answer = Effect.provideService(handler.answer, WebSocketTracker.Service, WebSocketTracker.make())
    const context = yield* Effect.context<Layer.Success<typeof all>>()
    return HttpEffect.toWebHandlerWith<Layer.Success<typeof all>, Effect.Services<typeof answer>>(context)(
      answer,
      disposeMiddleware,
    )
  })

  const makeApplication = (): Application => {
    const openInside = () => open(answerInside)
    let started: ReturnType<typeof openInside> | undefined
    const forget = () => (started = undefined)
    const fetch = async (request: Request) => {
      if (!started) {
        started = openInside()
        // The next request tries again.
        started.catch(forget)
      }
      const { running: answer } = await started
      return answer(request)
    }
    return {
      fetch,
      request: (input, init) =>
        fetch(input instanceof Request ? input : new Request(new URL(input, "http://localhost"), init)),
    }
  }
  let application: Application | undefined

  return {
    listen: async (options) => {
      const { scope, running } = await (options.port === 0 ? startAnywhere(options) : start(options))
      const url = addressOf(options.hostname, running.port)
      current = url
      return { hostname: options.hostname, port: running.port, url, stop: stopper(scope, running, url) }
    },
    url: () => current,
    Default: () => (application ??= makeApplication()),
    openapi: async () => (await import("./document/PublicApi.ts")).openapi(),
  }
}
