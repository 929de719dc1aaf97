import { Effect, Schema } from "effect"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"
import { BadRequest } from "effect/http-api/HttpApiError"

/** The body of a request that may come without one. */
export const bodyOf = Effect.fnUntraced(function* <A>(
  { text }: HttpServerRequest,
  schema: Schema.ConstraintDecoder<A>,
) {
  const body = yield* Effect.orDie(text)
  if (!body.trim()) return undefined
  const decoded = Schema.decodeEffect(Schema.fromJsonString(schema))(body)
  return yield* Effect.mapError(decoded, () => new BadRequest())
})
