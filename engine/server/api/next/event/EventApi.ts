import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { named } from "../../endpoint.ts"
import { EventStream } from "../../global/GlobalApi.ts"

export class EventGroup extends HttpApiGroup.make("server.event")
  .add(
    HttpApiEndpoint.get("event.subscribe", "/api/event", { success: EventStream }).annotateMerge(
      named("v2.event.subscribe", "Subscribe to events", "Subscribe to native event payloads for the server."),
    ),
  )
  .annotateMerge(OpenApi.annotations({ title: "events", description: "Experimental event stream route." })) {}
