/** MCP servers, started here or reached over the network. */
import { Schema } from "effect"
import { PositiveInt, setting, StringMap, Strings } from "./values.ts"

const enabled = setting(Schema.Boolean, "Start the server at start-up")
const timeout = setting(PositiveInt, "Milliseconds allowed for connecting to the server and for each request")

export const Local = Schema.Struct({
  type: Schema.Literal("local"),
  command: Strings.annotate({ description: "Program and arguments that start the server" }),
  cwd: setting(Schema.String, "Working directory; a relative path resolves from the workspace directory"),
  environment: setting(StringMap, "Environment variables of the server"),
  enabled,
  timeout,
}).annotate({ identifier: "McpLocalConfig" })

export const OAuth = Schema.Struct({
  clientId: setting(Schema.String, "Client id; without one, dynamic client registration (RFC 7591) is tried"),
  clientSecret: setting(Schema.String, "Client secret, where the authorization server asks for one"),
  scope: setting(Schema.String, "Scopes to request"),
  callbackPort: setting(
    Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 65535 })),
    "Port of the local callback server, 19876 by default; ignored when redirectUri is present",
  ),
  redirectUri: setting(Schema.String, "Redirect URI, http://127.0.0.1:19876/mcp/oauth/callback by default"),
}).annotate({ identifier: "McpOAuthConfig" })

export const Remote = Schema.Struct({
  type: Schema.Literal("remote"),
  url: Schema.String.annotate({ description: "Address of the server" }),
  headers: setting(StringMap, "Headers sent with each request"),
  oauth: setting(Schema.Union([OAuth, Schema.Literal(false)]), "OAuth client; false turns its detection off"),
  enabled,
  timeout,
}).annotate({ identifier: "McpRemoteConfig" })

export const Info = Schema.Union([Local, Remote])

const switched = (enabled: boolean) =>
  Schema.Struct({
    enabled: Schema.Literal(enabled),
    type: Schema.optionalKey(Schema.Never.annotate({ message: "An entry with only 'enabled' has no type" })),
  })

/** A server, or a switch for one that another layer of the configuration declares. */
export const Entry = Schema.Union([Local, Remote, switched(true), switched(false)])
