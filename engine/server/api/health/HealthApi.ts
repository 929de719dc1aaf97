/*
 * Declares a single route with which a client can ask whether the server answers. `healthy` can
 * only be true, so trouble shows as an error or as no answer, not as `false`; a request without
 * valid credentials may get the declared `UnauthorizedError`.
 */
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { UnauthorizedError } from "../../answer/apiErrors.ts"
import { named } from "../endpoint.ts"

export class HealthGroup extends HttpApiGroup.make("server.health")
  .add(
    HttpApiEndpoint.get("health.get", "/api/health", {
      success: Schema.Struct({ healthy: Schema.Literal(true) }),
      error: UnauthorizedError,
    }).annotateMerge(
      named("v2.health.get", "Check server health", "Check whether the API server is ready to accept requests."),
    ),
  )
  .annotateMerge(OpenApi.annotations({ title: "health", description: "Experimental health routes." })) {}
