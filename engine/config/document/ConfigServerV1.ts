/** How the engine listens when it is started as a server. */
import { Schema } from "effect"
import { PositiveInt, setting, Strings } from "./values.ts"

export const Server = Schema.Struct({
  port: setting(PositiveInt, "Port to listen on"),
  hostname: setting(Schema.String, "Host name to listen on"),
  mdns: setting(Schema.Boolean, "Announce the server by mDNS"),
  mdnsDomain: setting(Schema.String, "mDNS domain name of its own"),
  cors: setting(Strings, "Further origins that CORS allows"),
}).annotate({ identifier: "ServerConfig" })
