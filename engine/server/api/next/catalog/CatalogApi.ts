import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as Location from "../../../../foundation/event/Location.ts"
import { LocationMiddleware, LocationQuery } from "../../../instance/RequestPlace.ts"
import { named } from "../../endpoint.ts"

export class LocationGroup extends HttpApiGroup.make("server.location")
  .add(
    HttpApiEndpoint.get("location.get", "/api/location", {
      query: LocationQuery,
      success: Location.Info,
    }).annotateMerge(
      named("v2.location.get", "Get location", "Resolve the requested location or the server default location."),
    ),
  )
  .middleware(LocationMiddleware) {}
