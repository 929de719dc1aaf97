import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as Auth from "../../../foundation/credential/Auth.ts"
import * as ProviderV2 from "../../../provider/ProviderV2.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"

const { Boolean, Literals, Record, String, Struct, Unknown, optional } = Schema

const params = { providerID: ProviderV2.ID }

const LogEntry = Struct({
  service: String.annotate({ description: "Service name for the log entry" }),
  level: Literals(["debug", "info", "error", "warn"]).annotate({ description: "Log level" }),
  message: String.annotate({ description: "Log message" }),
  extra: optional(Record(String, Unknown)).annotate({ description: "Additional metadata for the log entry" }),
})

export class ControlGroup extends HttpApiGroup.make("control")
  .add(
    HttpApiEndpoint.put("authSet", "/auth/:providerID", {
      params,
      payload: Auth.Info,
      success: described(Boolean, "Successfully set authentication credentials"),
      error: BadRequest,
    }).annotateMerge(named("auth.set", "Set auth credentials", "Store the credentials for a provider.")),
    HttpApiEndpoint.delete("authRemove", "/auth/:providerID", {
      params,
      success: described(Boolean, "Successfully removed authentication credentials"),
      error: BadRequest,
    }).annotateMerge(named("auth.remove", "Remove auth credentials", "Forget the credentials for a provider.")),
    HttpApiEndpoint.post("log", "/log", {
      query: WorkspaceRoutingQueryFields,
      payload: LogEntry,
      success: described(Boolean, "Log entry written successfully"),
      error: BadRequest,
    }).annotateMerge(named("app.log", "Write log", "Write an entry to the server's log.")),
  )
  .annotateMerge(OpenApi.annotations({ title: "control", description: "Control plane routes." })) {}
