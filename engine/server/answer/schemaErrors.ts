/** Tells a client what is wrong with its request, in words that are never longer than they help. */
import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { InvalidRequestError } from "./apiErrors.ts"

export const REASON_LIMIT = 1024

export const truncateReason = (reason: string): string => {
  const more = reason.length - REASON_LIMIT
  return more > 0 ? `${reason.slice(0, REASON_LIMIT)}... (${more} more chars)` : reason
}

/** What the older routes answer to a request that its sender has to change. */
export const badRequest = (message: string, kind: string) =>
  HttpServerResponse.jsonUnsafe({ name: "BadRequest", data: { message, kind } }, { status: 400 })

export class SchemaErrorMiddleware extends HttpApiMiddleware.Service<SchemaErrorMiddleware>()(
  "@tessaret/HttpApiSchemaError",
  { error: InvalidRequestError },
) {}

export const schemaErrorLayer = HttpApiMiddleware.layerSchemaErrorTransform(
  SchemaErrorMiddleware,
  Effect.fnUntraced(function* ({ kind, cause }, { group }) {
    const message = truncateReason(cause.message)
    yield* Effect.logWarning("schema rejection", { kind, reason: message })
    if (group.identifier.startsWith("server.")) return yield* new InvalidRequestError({ message, kind })
    return badRequest(message, kind)
  }),
)
