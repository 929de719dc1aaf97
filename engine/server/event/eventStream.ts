/**
 * Events on their way to one client of the newer routes, which are fetched as the client reads them. A comment every 15 seconds
 * shows both sides that the other is there, and the stream ends when the server stops.
 */
import { Effect, Schema, Stream } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import type * as Event from "../../foundation/event/Event.ts"
import { Latest } from "./eventManifest.ts"
import { streamHeaders } from "./Feed.ts"
import { ServerLife } from "./ServerLife.ts"

/** Many clients hear of one event. */
const written = new WeakMap<Event.Envelope, string>()

/** Nothing of an event that contradicts its own definition: it costs nobody the others. */
const write = Effect.fnUntraced(function* (event: Event.Envelope) {
  const present = written.get(event)
  if (present !== undefined) return present
  const definition = Latest.get(event.type)
  const record = definition && (yield* Schema.encodeUnknownEffect(definition)(event))
  const text = record ? `data: ${JSON.stringify(record)}\n\n` : ""
  written.set(event, text)
  return text
})

const writeOrSkip = (event: Event.Envelope) =>
  write(event).pipe(
    Effect.tapError(({ message }) => Effect.logWarning("event can't be sent", { type: event.type, message })),
    Effect.orElseSucceed(() => ""),
  )

const heartbeats = Stream.map(Stream.tick("15 seconds"), () => ": heartbeat\n\n")

export const eventStream = <E>(events: Stream.Stream<Event.Envelope, E>) =>
  Effect.map(ServerLife, ({ beforeStop }) => {
    const stopped = Effect.callback<void>((resume) => {
      const forget = beforeStop(() => resume(Effect.void))
      return Effect.sync(forget)
    })
    const body = events.pipe(
      // A client that lags behind gets all that waits for it at once.
      Stream.mapArrayEffect((waiting) =>
        Effect.map(Effect.forEach(waiting, writeOrSkip), (texts) => [texts.join("")] as const),
      ),
      Stream.merge(heartbeats, { haltStrategy: "left" }),
      Stream.interruptWhen(stopped),
      Stream.encodeText,
    )
    return HttpServerResponse.stream(body, { contentType: "text/event-stream", headers: streamHeaders })
  })
