import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as ConfigV1 from "../../../config/document/ConfigV1.ts"
import { ConfigProvidersResult } from "../../../provider/registry/providerLists.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"

const root = "/config"
const query = WorkspaceRoutingQueryFields

export class ConfigGroup extends HttpApiGroup.make("config")
  .add(
    HttpApiEndpoint.get("get", root, { query, success: described(ConfigV1.Info, "Get config info") }).annotateMerge(
      named("config.get", "Get configuration", "Get the configuration of a directory, merged from all its sources."),
    ),
    HttpApiEndpoint.patch("update", root, {
      query,
      payload: ConfigV1.Info,
      success: described(ConfigV1.Info, "Successfully updated config"),
      error: BadRequest,
    }).annotateMerge(
      named("config.update", "Update configuration", "Change the configuration of a directory, and open it anew."),
    ),
    HttpApiEndpoint.get("providers", `${root}/providers`, {
      query,
      success: described(ConfigProvidersResult, "List of providers"),
    }).annotateMerge(
      named("config.providers", "List config providers", "Get the usable model providers and their default models."),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "config", description: "Experimental HttpApi config routes." })) {}
