import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { ForbiddenNoContent, NotFoundNoContent } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as Pty from "../../../../project/terminal/PtyInfo.ts"
import { ConnectToken, PTY_CONNECT_TICKET_QUERY } from "../../../access/ConnectTickets.ts"
import { ForbiddenError, PtyNotFoundError } from "../../../answer/apiErrors.ts"
import { located, LocationMiddleware, LocationQuery } from "../../../instance/RequestPlace.ts"
import { named } from "../../endpoint.ts"

const { Array, optional, String } = Schema

const root = "/api/pty"
const query = LocationQuery
const params = { ptyID: Pty.ID }
const error = PtyNotFoundError

export class PtyGroup extends HttpApiGroup.make("server.pty")
  .add(
    HttpApiEndpoint.get("pty.list", root, { query, success: located(Array(Pty.Info)) }).annotateMerge(
      named(
        "v2.pty.list",
        "List PTY sessions",
        "List PTY sessions for a location, including exited sessions retained until removal.",
      ),
    ),
    HttpApiEndpoint.post("pty.create", root, {
      query,
      payload: Pty.CreateInput,
      success: located(Pty.Info),
    }).annotateMerge(named("v2.pty.create", "Create PTY session", "Create a pseudo-terminal session for a location.")),
    HttpApiEndpoint.get("pty.get", `${root}/:ptyID`, {
      params,
      query,
      success: located(Pty.Info),
      error,
    }).annotateMerge(
      named("v2.pty.get", "Get PTY session", "Get one PTY session, including its exit code once exited."),
    ),
    HttpApiEndpoint.put("pty.update", `${root}/:ptyID`, {
      params,
      query,
      payload: Pty.UpdateInput,
      success: located(Pty.Info),
      error,
    }).annotateMerge(
      named("v2.pty.update", "Update PTY session", "Update the title or viewport size of one PTY session."),
    ),
    HttpApiEndpoint.delete("pty.remove", `${root}/:ptyID`, { params, query, error }).annotateMerge(
      named("v2.pty.remove", "Remove PTY session", "Terminate and remove one PTY session."),
    ),
    HttpApiEndpoint.post("pty.connectToken", `${root}/:ptyID/connect-token`, {
      params,
      query,
      success: located(ConnectToken),
      error: [ForbiddenError, PtyNotFoundError],
    }).annotateMerge(
      named(
        "v2.pty.connectToken",
        "Create PTY WebSocket token",
        "Create a short-lived single-use ticket for opening a PTY WebSocket connection.",
      ),
    ),
    HttpApiEndpoint.get("pty.connect", `${root}/:ptyID/connect`, {
      params,
      query: { ...query, cursor: optional(String), [PTY_CONNECT_TICKET_QUERY]: optional(String) },
      success: Schema.Boolean,
      error: [ForbiddenNoContent, NotFoundNoContent],
    })
      .annotateMerge(
        named(
          "v2.pty.connect",
          "Connect to PTY session",
          "Establish a WebSocket connection streaming PTY output and accepting terminal input.",
        ),
      )
      .annotateMerge(OpenApi.annotations({ override: { "x-websocket": true } })),
  )
  .middleware(LocationMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "pty", description: "Experimental location-scoped PTY routes." })) {}
