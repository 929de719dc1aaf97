/** Where to look for skills besides the usual folders. */
import { Schema } from "effect"
import { setting, Strings } from "./values.ts"

export const Info = Schema.Struct({
  paths: setting(Strings, "Further skill folders"),
  urls: setting(Strings, "Addresses of skill indexes to fetch"),
})
