/** Who may call. All of it is settled before a route is looked up, so that a refused request sets nothing in motion. */
import { Effect, Schema } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { UnauthorizedError } from "../answer/apiErrors.ts"
import { pathOf } from "../requestAddress.ts"
import { ticketIn } from "./ConnectTickets.ts"
import { credentialIn } from "./credentialIn.ts"
import { type CorsOptions, isAllowedCorsOrigin } from "./isAllowedCorsOrigin.ts"
import * as ServerAuth from "./ServerAuth.ts"

export interface Admission extends CorsOptions {
  readonly auth: ServerAuth.Settings
  /** Where the server listens; inside the process, nowhere. */
  readonly hostname?: string | undefined
  /** Knows the tickets with which pages open WebSockets. */
  readonly isTicket?: ((ticket: string) => boolean) | undefined
}

const loopbackName = /^(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?$/i

export const isLoopback = (hostname: string) => loopbackName.test(hostname.includes(":") ? `[${hostname}]` : hostname)

/** A page that the server itself has delivered. */
const isOwnOrigin = (origin: string, host: string | undefined) => /^https?:\/\/(.*)$/.exec(origin)?.[1] === host

/**
 * A page can give its own server's name this machine's address. Without a password, only the name that it then calls
 * tells it from a program of the user.
 */
const isDisguised = (host: string, { auth, hostname }: Admission) =>
  hostname !== undefined && isLoopback(hostname) && !ServerAuth.required(auth) && !loopbackName.test(host)

const forbidden = HttpServerResponse.empty({ status: 403 })

const challenge = { "www-authenticate": 'Basic realm="tessaret"' }

const unauthorized = HttpServerResponse.empty({ status: 401, headers: challenge })

const unauthorizedRecord = HttpServerResponse.jsonUnsafe(
  Schema.encodeSync(UnauthorizedError)(new UnauthorizedError({ message: "Authentication required" })),
  { status: 401, headers: challenge },
)

/** What a request is refused with. */
export const refusal = (request: HttpServerRequest, admission: Admission) => {
  const { host, origin } = request.headers
  if (host !== undefined && isDisguised(host, admission)) return forbidden
  if (!isAllowedCorsOrigin(origin, admission) && !isOwnOrigin(origin ?? "", host)) return forbidden
  const { auth } = admission
  if (!ServerAuth.required(auth) || ServerAuth.authorized(credentialIn(request), auth)) return undefined
  const ticket = ticketIn(request.url)
  if (ticket) return admission.isTicket?.(ticket) ? undefined : forbidden
  return pathOf(request.url).startsWith("/api/") ? unauthorizedRecord : unauthorized
}

export const admit =
  (admission: Admission) =>
  <E, R>(next: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) =>
    Effect.flatMap(HttpServerRequest, (request) => {
      const refused = refusal(request, admission)
      return refused ? Effect.succeed(refused) : next
    })
