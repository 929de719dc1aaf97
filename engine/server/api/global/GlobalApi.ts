/*
 * Declares the routes that concern the whole server and not one directory: health, events,
 * configuration, disposal and upgrade. None of them takes a directory in its query, and the group
 * has no instance middleware. Most answers are encoded from the schemas here, but the handlers of
 * the event stream and the upgrade build their responses themselves, so for those two the schemas
 * describe the answer without enforcing it.
 */
import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import * as ConfigV1 from "../../../config/document/ConfigV1.ts"
import { described, named } from "../endpoint.ts"

const Health = Schema.Struct({ healthy: Schema.Literal(true), version: Schema.String })

/**
 * Typed as plain text since the schema says nothing of the single events; it sets the content type
 * under which the stream is documented.
 */
export const EventStream = Schema.String.pipe(HttpApiSchema.asText({ contentType: "text/event-stream" }))

/**
 * Exported because the upgrade handler reads the raw body and decodes it with this same schema.
 * The target may be left out, and the endpoint also lists an empty body as a valid payload.
 */
export const UpgradeInput = Schema.Struct({ target: Schema.optional(Schema.String) })

/**
 * `success` tells the two shapes apart: a version comes with `true`, an error text with `false`.
 */
const UpgradeResult = Schema.Union([
  Schema.Struct({ success: Schema.Literal(true), version: Schema.String }),
  Schema.Struct({ success: Schema.Literal(false), error: Schema.String }),
])

/**
 * The configuration is read and written in the same shape, so an update answers with a whole
 * document like the one that `configGet` gives.
 */
export class GlobalGroup extends HttpApiGroup.make("global")
  .add(
    HttpApiEndpoint.get("health", "/global/health", {
      success: described(Health, "Health information"),
    }).annotateMerge(named("global.health", "Get health", "Get health information about the Tessaret server.")),
    HttpApiEndpoint.get("event", "/global/event", { success: EventStream }).annotateMerge(
      named(
        "global.event",
        "Get global events",
        "Subscribe to global events from the Tessaret system using server-sent events.",
      ),
    ),
    HttpApiEndpoint.get("configGet", "/global/config", {
      success: described(ConfigV1.Info, "Get global config info"),
    }).annotateMerge(
      named(
        "global.config.get",
        "Get global configuration",
        "Retrieve the current global Tessaret configuration settings and preferences.",
      ),
    ),
    HttpApiEndpoint.patch("configUpdate", "/global/config", {
      payload: ConfigV1.Info,
      success: described(ConfigV1.Info, "Successfully updated global config"),
      error: BadRequest,
    }).annotateMerge(
      named(
        "global.config.update",
        "Update global configuration",
        "Update global Tessaret configuration settings and preferences.",
      ),
    ),
    HttpApiEndpoint.post("dispose", "/global/dispose", {
      success: described(Schema.Boolean, "Global disposed"),
    }).annotateMerge(
      named(
        "global.dispose",
        "Dispose instance",
        "Clean up and dispose all Tessaret instances, releasing all resources.",
      ),
    ),
    HttpApiEndpoint.post("upgrade", "/global/upgrade", {
      payload: [HttpApiSchema.NoContent, UpgradeInput],
      success: described(UpgradeResult, "Upgrade result"),
      error: BadRequest,
    }).annotateMerge(
      named(
        "global.upgrade",
        "Upgrade tessaret",
        "Upgrade tessaret to the specified version or latest if not specified.",
      ),
    ),
  )
  .annotateMerge(OpenApi.annotations({ title: "global", description: "Global server routes." })) {}
