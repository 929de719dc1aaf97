import { Schema } from "effect"
import * as HttpApi from "effect/http-api/HttpApi"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest, ForbiddenNoContent, NotFoundNoContent } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as Pty from "../../../project/terminal/PtyInfo.ts"
import { ConnectToken, PTY_CONNECT_TICKET_QUERY } from "../../access/ConnectTickets.ts"
import { PtyForbiddenError, PtyNotFoundError } from "../../answer/apiErrors.ts"
import { SchemaErrorMiddleware } from "../../answer/schemaErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, instanceQuery, named } from "../endpoint.ts"

const { Array, Boolean, optional, String, Struct } = Schema

const root = "/pty"
const query = WorkspaceRoutingQueryFields
const params = { ptyID: Pty.ID }

const ShellItem = Struct({ path: String, name: String, acceptable: Boolean }).annotate({ identifier: "ShellItem" })

export class PtyGroup extends HttpApiGroup.make("pty")
  .add(
    HttpApiEndpoint.get("shells", `${root}/shells`, {
      query,
      success: described(Array(ShellItem), "List of shells"),
    }).annotateMerge(named("pty.shells", "List available shells", "Get a list of available shells on the system.")),
    HttpApiEndpoint.get("list", root, {
      query,
      success: described(Array(Pty.Info), "List of sessions"),
    }).annotateMerge(
      named(
        "pty.list",
        "List PTY sessions",
        "Get a list of all active pseudo-terminal (PTY) sessions managed by Tessaret.",
      ),
    ),
    HttpApiEndpoint.post("create", root, {
      query,
      payload: Pty.CreateInput,
      success: described(Pty.Info, "Created session"),
      error: BadRequest,
    }).annotateMerge(
      named(
        "pty.create",
        "Create PTY session",
        "Create a new pseudo-terminal (PTY) session for running shell commands and processes.",
      ),
    ),
    HttpApiEndpoint.get("get", `${root}/:ptyID`, {
      params,
      query,
      success: described(Pty.Info, "Session info"),
      error: PtyNotFoundError,
    }).annotateMerge(
      named(
        "pty.get",
        "Get PTY session",
        "Retrieve detailed information about a specific pseudo-terminal (PTY) session.",
      ),
    ),
    HttpApiEndpoint.put("update", `${root}/:ptyID`, {
      params,
      query,
      payload: Pty.UpdateInput,
      success: described(Pty.Info, "Updated session"),
      error: [BadRequest, PtyNotFoundError],
    }).annotateMerge(
      named("pty.update", "Update PTY session", "Update properties of an existing pseudo-terminal (PTY) session."),
    ),
    HttpApiEndpoint.delete("remove", `${root}/:ptyID`, {
      params,
      query,
      success: described(Boolean, "Session removed"),
      error: PtyNotFoundError,
    }).annotateMerge(
      named("pty.remove", "Remove PTY session", "Remove and terminate a specific pseudo-terminal (PTY) session."),
    ),
    HttpApiEndpoint.post("connectToken", `${root}/:ptyID/connect-token`, {
      params,
      query,
      success: described(ConnectToken, "WebSocket connect token"),
      error: [PtyForbiddenError, PtyNotFoundError],
    }).annotateMerge(
      named(
        "pty.connectToken",
        "Create PTY WebSocket token",
        "Create a short-lived ticket for opening a PTY WebSocket connection.",
      ),
    ),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "pty", description: "Experimental HttpApi PTY routes." })) {}

class PtyConnectGroup extends HttpApiGroup.make("pty-connect")
  .add(
    HttpApiEndpoint.get("connect", `${root}/:ptyID/connect`, {
      params,
      query: instanceQuery({ cursor: optional(String), [PTY_CONNECT_TICKET_QUERY]: optional(String) }),
      success: described(Boolean, "Connected session"),
      error: [ForbiddenNoContent, NotFoundNoContent],
    })
      .annotateMerge(
        named(
          "pty.connect",
          "Connect to PTY session",
          "Establish a WebSocket connection to interact with a pseudo-terminal (PTY) session in real-time.",
        ),
      )
      .annotateMerge(OpenApi.annotations({ override: { "x-websocket": true } })),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "pty", description: "PTY websocket route." })) {}

export class PtyConnectApi extends HttpApi.make("tessaret-pty-connect")
  .add(PtyConnectGroup)
  .middleware(SchemaErrorMiddleware) {}
