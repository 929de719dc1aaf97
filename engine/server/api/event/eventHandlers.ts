import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as EventV2Bridge from "../../../foundation/event/EventV2Bridge.ts"
import { instanceEvents } from "../../event/instanceEvents.ts"
import { logged } from "../../event/logged.ts"
import { EventApi } from "./EventApi.ts"

export const eventHandlers = HttpApiBuilder.group(
  EventApi,
  "event",
  Effect.fnUntraced(function* (handlers) {
    const events = yield* EventV2Bridge.Service
    return handlers.handleRaw(
      "subscribe",
      Effect.fn("EventHttpApi.subscribe")(() => logged("event", instanceEvents(events))),
    )
  }),
)
