import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as ProviderAuth from "../../../auth/ProviderAuth.ts"
import * as ProviderV2 from "../../../provider/ProviderV2.ts"
import { ListResult } from "../../../provider/registry/providerLists.ts"
import { ProviderAuthApiError } from "../../answer/apiErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"

const root = "/provider"
const query = WorkspaceRoutingQueryFields
const params = { providerID: ProviderV2.ID }
const error = ProviderAuthApiError

export class ProviderGroup extends HttpApiGroup.make("provider")
  .add(
    HttpApiEndpoint.get("list", root, {
      query,
      success: described(ListResult, "List of providers"),
    }).annotateMerge(
      named(
        "provider.list",
        "List providers",
        "Get a list of all available AI providers, including both available and connected ones.",
      ),
    ),
    HttpApiEndpoint.get("auth", `${root}/auth`, {
      query,
      success: described(ProviderAuth.Methods, "Provider auth methods"),
    }).annotateMerge(
      named(
        "provider.auth",
        "Get provider auth methods",
        "Retrieve available authentication methods for all AI providers.",
      ),
    ),
    HttpApiEndpoint.post("authorize", `${root}/:providerID/oauth/authorize`, {
      params,
      query,
      payload: ProviderAuth.AuthorizeInput,
      success: described(Schema.NullOr(ProviderAuth.Authorization), "Authorization URL and method"),
      error,
    }).annotateMerge(
      named(
        "provider.oauth.authorize",
        "Start OAuth authorization",
        "Start the OAuth authorization flow for a provider.",
      ),
    ),
    HttpApiEndpoint.post("callback", `${root}/:providerID/oauth/callback`, {
      params,
      query,
      payload: ProviderAuth.CallbackInput,
      success: described(Schema.Boolean, "OAuth callback processed successfully"),
      error,
    }).annotateMerge(
      named(
        "provider.oauth.callback",
        "Handle OAuth callback",
        "Handle the OAuth callback from a provider after user authorization.",
      ),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "provider", description: "Experimental HttpApi provider routes." })) {}
