import * as HttpApi from "effect/http-api/HttpApi"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { named } from "../endpoint.ts"
import { EventStream } from "../global/GlobalApi.ts"

class EventGroup extends HttpApiGroup.make("event")
  .add(
    HttpApiEndpoint.get("subscribe", "/event", {
      query: WorkspaceRoutingQueryFields,
      success: EventStream,
    }).annotateMerge(named("event.subscribe")),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "event", description: "Event stream route." })) {}

export class EventApi extends HttpApi.make("tessaret-event").add(EventGroup) {}
