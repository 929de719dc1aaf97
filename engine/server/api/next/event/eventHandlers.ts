import { Effect, Stream } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Event from "../../../../foundation/event/Event.ts"
import * as EventV2 from "../../../../foundation/event/EventV2.ts"
import { eventStream } from "../../../event/eventStream.ts"
import { logged } from "../../../event/logged.ts"
import { ServerApi } from "../ServerApi.ts"

/** A client that falls further behind has to connect anew. */
const subscriberCapacity = 256

const greeting = Effect.sync((): Event.Envelope => ({ id: Event.ID.create(), type: "server.connected", data: {} }))

/** Whoever has been greeted misses nothing from then on. */
const everything = (events: EventV2.Interface) =>
  Stream.unwrap(
    Effect.map(EventV2.allBounded(events, subscriberCapacity), (further) =>
      Stream.concat(Stream.fromEffect(greeting), further),
    ),
  )

export const eventHandlers = HttpApiBuilder.group(
  ServerApi,
  "server.event",
  Effect.fnUntraced(function* (handlers) {
    const events = yield* EventV2.Service
    return handlers.handleRaw(
      "event.subscribe",
      Effect.fn("EventsHttpApi.subscribe")(() => logged("server events", eventStream(everything(events)))),
    )
  }),
)
