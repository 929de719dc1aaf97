import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as HttpApiSchema from "effect/http-api/HttpApiSchema"
import * as OpenApi from "effect/http-api/OpenApi"
import { SessionID } from "../../../foundation/identifier/SessionID.ts"
import { WorkspaceID } from "../../../foundation/identifier/WorkspaceID.ts"
import * as Workspace from "../../../share/workspace/WorkspaceInfo.ts"
import { ApiNotFoundError, VcsApplyError, WorkspaceCreateError, WorkspaceWarpError } from "../../answer/apiErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"

const { Array, Boolean, Json, NullOr, optional, String, Struct } = Schema

const root = "/experimental/workspace"
const query = WorkspaceRoutingQueryFields

const Adapter = Struct({ type: String, name: String, description: String })

const CreateBody = Struct({
  id: optional(WorkspaceID),
  type: String,
  branch: optional(NullOr(String)),
  extra: optional(Json),
})

const WarpBody = Struct({
  /** Null for the project's own directory. */
  id: NullOr(WorkspaceID),
  sessionID: SessionID,
  copyChanges: optional(Boolean),
})

export class WorkspaceGroup extends HttpApiGroup.make("workspace")
  .add(
    HttpApiEndpoint.get("adapters", `${root}/adapter`, {
      query,
      success: described(Array(Adapter), "Workspace adapters"),
    }).annotateMerge(
      named("experimental.workspace.adapter.list", "List workspace adapters", "Get the project's kinds of workspaces."),
    ),
    HttpApiEndpoint.get("list", root, { query, success: described(Array(Workspace.Info), "Workspaces") }).annotateMerge(
      named("experimental.workspace.list", "List workspaces", "Get the project's workspaces."),
    ),
    HttpApiEndpoint.post("create", root, {
      query,
      payload: CreateBody,
      success: described(Workspace.Info, "Workspace created"),
      error: [BadRequest, WorkspaceCreateError],
    }).annotateMerge(
      named("experimental.workspace.create", "Create workspace", "Make a further place for the project's sessions."),
    ),
    HttpApiEndpoint.post("syncList", `${root}/sync-list`, { query, success: HttpApiSchema.NoContent }).annotateMerge(
      named("experimental.workspace.syncList", "Sync workspace list", "Note workspaces that exist already."),
    ),
    HttpApiEndpoint.get("status", `${root}/status`, {
      query,
      success: described(Array(Workspace.ConnectionStatus), "Workspace status"),
    }).annotateMerge(
      named("experimental.workspace.status", "Get workspace status", "Get how the project's workspaces are reached."),
    ),
    HttpApiEndpoint.delete("remove", `${root}/:id`, {
      params: { id: WorkspaceID },
      query,
      success: [described(Workspace.Info, "Workspace removed"), HttpApiSchema.Empty(200)],
      error: BadRequest,
    }).annotateMerge(
      named("experimental.workspace.remove", "Remove workspace", "Remove a workspace with its sessions."),
    ),
    HttpApiEndpoint.post("warp", `${root}/warp`, {
      query,
      payload: WarpBody,
      success: HttpApiSchema.NoContent,
      error: [ApiNotFoundError, VcsApplyError, WorkspaceWarpError],
    }).annotateMerge(
      named("experimental.workspace.warp", "Warp session", "Move a session into a workspace, or back to the project."),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "workspace", description: "Experimental HttpApi workspace routes." })) {}
