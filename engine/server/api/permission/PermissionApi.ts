import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as PermissionRequest from "../../../permission/PermissionRequest.ts"
import { PermissionNotFoundError } from "../../answer/apiErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"

const root = "/permission"
const query = WorkspaceRoutingQueryFields

export class PermissionGroup extends HttpApiGroup.make("permission")
  .add(
    HttpApiEndpoint.get("list", root, {
      query,
      success: described(Schema.Array(PermissionRequest.Request), "List of pending permissions"),
    }).annotateMerge(
      named("permission.list", "List pending permissions", "Get all pending permission requests across all sessions."),
    ),
    HttpApiEndpoint.post("reply", `${root}/:requestID/reply`, {
      params: { requestID: PermissionRequest.ID },
      query,
      payload: PermissionRequest.ReplyBody,
      success: described(Schema.Boolean, "Permission processed successfully"),
      error: [BadRequest, PermissionNotFoundError],
    }).annotateMerge(
      named(
        "permission.reply",
        "Respond to permission request",
        "Approve or deny a permission request from the AI assistant.",
      ),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(
    OpenApi.annotations({ title: "permission", description: "Experimental HttpApi permission routes." }),
  ) {}
