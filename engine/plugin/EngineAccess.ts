/**
 * What plugins reach of the engine beyond their hooks: its HTTP API. That leans on plugins itself, so it is loaded when
 * the first plugin starts.
 */
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "../foundation/service/Node.ts"

export type Headers = Readonly<Record<string, string>>

export interface ClientOptions {
  readonly baseUrl: string
  readonly directory: string
  readonly headers?: Headers
  /** Sends the requests. */
  readonly fetch: (request: Request) => Promise<Response>
}

export interface Server {
  /** Where it listens; nothing while it doesn't. */
  readonly url: () => URL | undefined
  /** Answers a request: inside the process, unless it is for the address where the server listens. */
  readonly fetch: (request: Request) => Promise<Response>
  /** What a request must carry when the server has a password. */
  readonly headers: () => Headers | undefined
  readonly createTessaretClient: (options: ClientOptions) => unknown
}

export interface Interface {
  readonly server: () => Effect.Effect<Server>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/EngineAccess") {}

/** An engine without a server. */
export const layer = Layer.succeed(Service, {
  server: () =>
    Effect.succeed({
      url: () => undefined,
      fetch: async () => new Response("This engine runs no server", { status: 503 }),
      headers: () => undefined,
      createTessaretClient: () => undefined,
    }),
})

export const node = makeGlobalNode({ service: Service, layer, deps: [] })
