import { Effect, Schema, Stream } from "effect"
import type { HttpClientResponse } from "effect/http"
import { Refusal } from "../Refusal.ts"

/** Some answers never end, and nobody waits for a tool that long. */
const PATIENCE = "120 seconds"

export class BodyTooLarge extends Schema.TaggedError<BodyTooLarge>()("BodyTooLarge", {}) {}

/** Reads no further once there is more than `maxBytes`, and doesn't begin when the answer says so itself. */
export const readBody = Effect.fnUntraced(
  function* ({ headers, stream }: HttpClientResponse.HttpClientResponse, maxBytes: number) {
    if (Number.parseInt(headers["content-length"] ?? "", 10) > maxBytes) return yield* new BodyTooLarge()
    const chunks: Array<Uint8Array> = []
    let size = 0
    yield* Stream.runForEach(stream, (chunk) => {
      size += chunk.length
      if (size > maxBytes) return Effect.fail(new BodyTooLarge())
      chunks.push(chunk)
      return Effect.void
    })
    return Buffer.concat(chunks)
  },
  Effect.timeoutOrElse({
    duration: PATIENCE,
    orElse: () => Effect.fail(new Refusal({ message: "Request timed out" })),
  }),
)
