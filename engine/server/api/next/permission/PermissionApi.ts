import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import { ProjectID } from "../../../../foundation/identifier/ProjectID.ts"
import { SessionID } from "../../../../foundation/identifier/SessionID.ts"
import * as PermissionSaved from "../../../../permission/next/PermissionSaved.ts"
import * as PermissionV2 from "../../../../permission/next/PermissionV2.ts"
import { PermissionNotFoundError, SessionNotFoundError } from "../../../answer/apiErrors.ts"
import {
  located,
  LocationMiddleware,
  LocationQuery,
  SessionLocationMiddleware,
} from "../../../instance/RequestPlace.ts"
import { named } from "../../endpoint.ts"

const { Array, Struct, optional } = Schema

const root = "/api/session/:sessionID/permission"
const params = { sessionID: SessionID }
const request = { ...params, requestID: PermissionV2.ID }
const missing = [SessionNotFoundError, PermissionNotFoundError] as const

const { sessionID: _session, ...question } = PermissionV2.AssertInput.fields
const { requestID: _request, ...reply } = PermissionV2.ReplyInput.fields

export class PermissionGroup extends HttpApiGroup.make("server.permission")
  .add(
    HttpApiEndpoint.get("permission.request.list", "/api/permission/request", {
      query: LocationQuery,
      success: located(Array(PermissionV2.Request)),
    }).annotateMerge(
      named(
        "v2.permission.request.list",
        "List pending permission requests",
        "Retrieve the permission requests that wait for an answer at a location.",
      ),
    ),
    HttpApiEndpoint.get("permission.saved.list", "/api/permission/saved", {
      query: { ...LocationQuery, projectID: optional(ProjectID) },
      success: Struct({ data: Array(PermissionSaved.Info) }),
    }).annotateMerge(
      named("v2.permission.saved.list", "List saved permissions", "Retrieve what is allowed for good in a project."),
    ),
    HttpApiEndpoint.delete("permission.saved.remove", "/api/permission/saved/:id", {
      params: { id: PermissionSaved.ID },
    }).annotateMerge(
      named("v2.permission.saved.remove", "Remove saved permission", "Have the user asked again from now on."),
    ),
  )
  .middleware(LocationMiddleware)
  // The others run where their session does.
  .add(
    HttpApiEndpoint.post("session.permission.create", root, {
      params,
      payload: Struct(question),
      success: Struct({ data: PermissionV2.AskResult }),
      error: SessionNotFoundError,
    })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(
        named(
          "v2.session.permission.create",
          "Create permission request",
          "Evaluate a permission for a session, and ask the user where that is needed.",
        ),
      ),
    HttpApiEndpoint.get("session.permission.list", root, {
      params,
      success: Struct({ data: Array(PermissionV2.Request) }),
      error: SessionNotFoundError,
    })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(
        named(
          "v2.session.permission.list",
          "List session permission requests",
          "Retrieve the permission requests of a session that wait for an answer.",
        ),
      ),
    HttpApiEndpoint.get("session.permission.get", `${root}/:requestID`, {
      params: request,
      success: Struct({ data: PermissionV2.Request }),
      error: missing,
    })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(
        named("v2.session.permission.get", "Get permission request", "Retrieve one request that waits for an answer."),
      ),
    HttpApiEndpoint.post("session.permission.reply", `${root}/:requestID/reply`, {
      params: request,
      payload: Struct(reply),
      error: missing,
    })
      .middleware(SessionLocationMiddleware)
      .annotateMerge(
        named("v2.session.permission.reply", "Reply to pending permission request", "Answer a permission request."),
      ),
  )
  .annotateMerge(OpenApi.annotations({ title: "permissions", description: "Experimental permission routes." })) {}
