import { Effect } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as Location from "../../../../foundation/event/Location.ts"
import { here, placeHere } from "../../../instance/RequestPlace.ts"
import { ServerApi } from "../ServerApi.ts"

export const locationHandlers = HttpApiBuilder.group(ServerApi, "server.location", (handlers) =>
  handlers.handle(
    "location.get",
    Effect.fn("LocationHttpApi.get")(() => here(Location.node, placeHere)),
  ),
)
