import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { optionalOmitted } from "../../../../foundation/event/optionalOmitted.ts"
import * as Credential from "../../../../provider/next/Credential.ts"
import * as Integration from "../../../../provider/next/integration/records.ts"
import { InvalidRequestError } from "../../../answer/apiErrors.ts"
import { located, LocationMiddleware, LocationQuery } from "../../../instance/RequestPlace.ts"
import { named } from "../../endpoint.ts"

const { Array, String, Struct, optional } = Schema

const root = "/api/integration"
const query = LocationQuery
const integration = { integrationID: Integration.ID }
const attempt = { attemptID: Integration.AttemptID }
const credential = { credentialID: Credential.ID }
const error = InvalidRequestError

export class IntegrationGroup extends HttpApiGroup.make("server.integration")
  .add(
    HttpApiEndpoint.get("integration.list", root, { query, success: located(Array(Integration.Info)) }).annotateMerge(
      named(
        "v2.integration.list",
        "List integrations",
        "Retrieve available integrations and their authentication methods.",
      ),
    ),
    HttpApiEndpoint.get("integration.get", `${root}/:integrationID`, {
      params: integration,
      query,
      success: located(optionalOmitted(Integration.Info)),
    }).annotateMerge(
      named("v2.integration.get", "Get integration", "Retrieve one integration and its authentication methods."),
    ),
    HttpApiEndpoint.post("integration.connect.key", `${root}/:integrationID/connect/key`, {
      params: integration,
      query,
      payload: Struct({ key: String, label: optional(String) }),
      error,
    }).annotateMerge(
      named(
        "v2.integration.connect.key",
        "Connect with key",
        "Run a key authentication method and store the resulting credential.",
      ),
    ),
    HttpApiEndpoint.post("integration.connect.oauth", `${root}/:integrationID/connect/oauth`, {
      params: integration,
      query,
      payload: Struct({ methodID: Integration.MethodID, inputs: Integration.Inputs, label: optional(String) }),
      success: located(Integration.Attempt),
      error,
    }).annotateMerge(
      named(
        "v2.integration.connect.oauth",
        "Begin OAuth connection",
        "Start an OAuth attempt and return the authorization details.",
      ),
    ),
    HttpApiEndpoint.get("integration.attempt.status", `${root}/attempt/:attemptID`, {
      params: attempt,
      query,
      success: located(Integration.AttemptStatus),
    }).annotateMerge(
      named(
        "v2.integration.attempt.status",
        "Get OAuth attempt status",
        "Poll the current status of an OAuth attempt.",
      ),
    ),
    HttpApiEndpoint.post("integration.attempt.complete", `${root}/attempt/:attemptID/complete`, {
      params: attempt,
      query,
      payload: Struct({ code: optional(String) }),
      error,
    }).annotateMerge(
      named(
        "v2.integration.attempt.complete",
        "Complete OAuth connection",
        "Complete a code-based OAuth attempt and store the resulting credential.",
      ),
    ),
    HttpApiEndpoint.delete("integration.attempt.cancel", `${root}/attempt/:attemptID`, {
      params: attempt,
      query,
    }).annotateMerge(
      named(
        "v2.integration.attempt.cancel",
        "Cancel OAuth connection",
        "Cancel an OAuth attempt and release its resources.",
      ),
    ),
  )
  .middleware(LocationMiddleware)
  .annotateMerge(
    OpenApi.annotations({
      title: "integrations",
      description: "Integration discovery and authentication routes.",
    }),
  ) {}

export class CredentialGroup extends HttpApiGroup.make("server.credential")
  .add(
    HttpApiEndpoint.patch("credential.update", "/api/credential/:credentialID", {
      params: credential,
      query,
      payload: Struct({ label: String }),
      error,
    }).annotateMerge(named("v2.credential.update", "Update credential", "Update a stored credential label.")),
    HttpApiEndpoint.delete("credential.remove", "/api/credential/:credentialID", {
      params: credential,
      query,
      error,
    }).annotateMerge(named("v2.credential.remove", "Remove credential", "Remove a stored integration credential.")),
  )
  .middleware(LocationMiddleware) {}
