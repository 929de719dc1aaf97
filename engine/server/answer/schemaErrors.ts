/** Tells a client what is wrong with its request, in words that are never longer than they help. */
import { Effect } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import * as HttpApiMiddleware from "effect/http-api/HttpApiMiddleware"
import { shortReason } from "../../foundation/error/shortReason.ts"
import { InvalidRequestError } from "./apiErrors.ts"

const REASON_LIMIT = 1024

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
    const isNewer = group.identifier.startsWith("server.")
    const message = shortReason(cause.message, REASON_LIMIT, isNewer ? "..." : "…")
    yield* Effect.logWarning("schema rejection", { kind, reason: message })
    if (isNewer) return yield* new InvalidRequestError({ message, kind })
    return badRequest(message, kind)
  }),
)
