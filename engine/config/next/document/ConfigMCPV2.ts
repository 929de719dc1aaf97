/** MCP servers, started here or reached over the network. */
import { Schema } from "effect"
import { PositiveInt, setting, StringMap, Strings } from "../../document/values.ts"

const { Boolean, Literal, Record, String, Struct } = Schema

const Timeout = Struct({
  startup: setting(PositiveInt, "Maximum time in milliseconds to establish and initialize the MCP server."),
  request: setting(PositiveInt, "Maximum time in milliseconds to wait for each MCP request after initialization."),
}).annotate({ identifier: "ConfigV2.MCP.Timeout" })

const shared = {
  disabled: setting(Boolean, "Don't start the server"),
  timeout: setting(Timeout, "Milliseconds that this server may take"),
}

const Local = Struct({
  type: Literal("local"),
  command: Strings.annotate({ description: "Program and arguments" }),
  cwd: setting(
    String,
    "Working directory for the MCP server process. Relative paths resolve from the workspace directory.",
  ),
  environment: setting(StringMap, "Environment variables of the server"),
  ...shared,
}).annotate({ identifier: "ConfigV2.MCP.Local" })

const OAuth = Struct({
  client_id: setting(String, "Client id; without one, the client registers itself"),
  client_secret: setting(String, "Client secret, where the authorization server asks for one"),
  scope: setting(String, "Scopes to request"),
  callback_port: setting(Schema.Int.check(Schema.isBetween({ minimum: 1, maximum: 65535 })), "Local callback port"),
  redirect_uri: setting(String, "Redirect URI"),
}).annotate({ identifier: "ConfigV2.MCP.OAuth" })

const Remote = Struct({
  type: Literal("remote"),
  url: String.annotate({ description: "Address of the server" }),
  headers: setting(StringMap, "Headers sent with each request"),
  oauth: setting(Schema.Union([OAuth, Literal(false)]), "OAuth client; false turns OAuth off"),
  ...shared,
}).annotate({ identifier: "ConfigV2.MCP.Remote" })

export const Info = Struct({
  timeout: setting(Timeout, "Milliseconds that any server may take"),
  servers: setting(Record(String, Schema.Union([Local, Remote])), "The servers by name"),
}).annotate({ identifier: "ConfigV2.MCP" })
export type Info = typeof Info.Type
