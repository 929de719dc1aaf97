/** Programs that format files after the agent has changed them. */
import { Schema } from "effect"
import { setting, StringMap, Strings } from "./values.ts"

export const Entry = Schema.Struct({
  disabled: setting(Schema.Boolean, "Turn this formatter off"),
  command: setting(Strings, "Program and arguments"),
  environment: setting(StringMap, "Environment variables of the program"),
  extensions: setting(Strings, "File extensions that it formats"),
})

export const Info = Schema.Union([Schema.Boolean, Schema.Record(Schema.String, Entry)])
