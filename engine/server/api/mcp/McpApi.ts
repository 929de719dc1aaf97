import { Schema } from "effect"
import * as HttpApiEndpoint from "effect/http-api/HttpApiEndpoint"
import { BadRequest } from "effect/http-api/HttpApiError"
import * as HttpApiGroup from "effect/http-api/HttpApiGroup"
import * as OpenApi from "effect/http-api/OpenApi"
import * as ConfigMCPV1 from "../../../config/document/ConfigMCPV1.ts"
import { MCPStatus } from "../../../mcp/MCP.ts"
import { McpServerNotFoundError, UnsupportedOAuthError } from "../../answer/apiErrors.ts"
import { InstanceContextMiddleware } from "../../instance/InstanceContext.ts"
import { WorkspaceRoutingQueryFields } from "../../instance/requestLocation.ts"
import { described, named } from "../endpoint.ts"

const { Boolean, Literal, Record, String, Struct } = Schema

const root = "/mcp"
const query = WorkspaceRoutingQueryFields
const params = { name: String }

const Statuses = Record(String, MCPStatus)

export class McpGroup extends HttpApiGroup.make("mcp")
  .add(
    HttpApiEndpoint.get("status", root, {
      query,
      success: described(Statuses, "MCP server status"),
    }).annotateMerge(
      named("mcp.status", "Get MCP status", "Get the status of all Model Context Protocol (MCP) servers."),
    ),
    HttpApiEndpoint.post("add", root, {
      query,
      payload: Struct({ name: String, config: ConfigMCPV1.Info }),
      success: described(Statuses, "MCP server added successfully"),
      error: BadRequest,
    }).annotateMerge(
      named("mcp.add", "Add MCP server", "Dynamically add a new Model Context Protocol (MCP) server to the system."),
    ),
    HttpApiEndpoint.post("authStart", `${root}/:name/auth`, {
      params,
      query,
      success: described(Struct({ authorizationUrl: String, oauthState: String }), "OAuth flow started"),
      error: [UnsupportedOAuthError, McpServerNotFoundError],
    }).annotateMerge(
      named(
        "mcp.auth.start",
        "Start MCP OAuth",
        "Start OAuth authentication flow for a Model Context Protocol (MCP) server.",
      ),
    ),
    HttpApiEndpoint.post("authCallback", `${root}/:name/auth/callback`, {
      params,
      query,
      payload: Struct({ code: String }),
      success: described(MCPStatus, "OAuth authentication completed"),
      error: [BadRequest, McpServerNotFoundError],
    }).annotateMerge(
      named(
        "mcp.auth.callback",
        "Complete MCP OAuth",
        "Complete OAuth authentication for a Model Context Protocol (MCP) server using the authorization code.",
      ),
    ),
    HttpApiEndpoint.post("authAuthenticate", `${root}/:name/auth/authenticate`, {
      params,
      query,
      success: described(MCPStatus, "OAuth authentication completed"),
      error: [UnsupportedOAuthError, McpServerNotFoundError],
    }).annotateMerge(
      named(
        "mcp.auth.authenticate",
        "Authenticate MCP OAuth",
        "Start OAuth flow and wait for callback (opens browser).",
      ),
    ),
    HttpApiEndpoint.delete("authRemove", `${root}/:name/auth`, {
      params,
      query,
      success: described(Struct({ success: Literal(true) }), "OAuth credentials removed"),
      error: McpServerNotFoundError,
    }).annotateMerge(named("mcp.auth.remove", "Remove MCP OAuth", "Remove OAuth credentials for an MCP server.")),
    HttpApiEndpoint.post("connect", `${root}/:name/connect`, {
      params,
      query,
      success: described(Boolean, "MCP server connected successfully"),
      error: McpServerNotFoundError,
    }).annotateMerge(named("mcp.connect", undefined, "Connect an MCP server.")),
    HttpApiEndpoint.post("disconnect", `${root}/:name/disconnect`, {
      params,
      query,
      success: described(Boolean, "MCP server disconnected successfully"),
      error: McpServerNotFoundError,
    }).annotateMerge(named("mcp.disconnect", undefined, "Disconnect an MCP server.")),
  )
  .middleware(InstanceContextMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "mcp", description: "Experimental HttpApi MCP routes." })) {}
