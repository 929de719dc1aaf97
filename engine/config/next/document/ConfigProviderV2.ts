/** Providers of models: the user's own, and changes to those of the catalogue. */
import { Schema } from "effect"
import { FreeMap, setting, StringMap, Strings } from "../../document/values.ts"
import { apiFields } from "./providerFields.ts"

const { Boolean, Finite, Int, Record, String, Struct, Union } = Schema

const requestFields = {
  headers: setting(StringMap, "Further headers"),
  body: setting(FreeMap, "Further members of the body"),
}

export const Request = Struct(requestFields).annotate({ identifier: "ConfigV2.Provider.Request" })
export type Request = typeof Request.Type

const Cost = Struct({
  tier: setting(
    Struct({ type: Schema.Literal("context"), size: Int }),
    "Holds for requests with more tokens than this",
  ),
  input: Finite,
  output: Finite,
  cache: setting(
    Struct({ read: Schema.optionalKey(Finite), write: Schema.optionalKey(Finite) }).annotate({
      identifier: "ConfigV2.Model.Cost.Cache",
    }),
    "Prices of cached tokens",
  ),
}).annotate({ identifier: "ConfigV2.Model.Cost" })

const id = { id: setting(String, "The model's name at the provider") }

export const Model = Struct({
  family: setting(String, "Model family"),
  name: setting(String, "Display name"),
  api: setting(
    Union([Struct({ ...id, ...apiFields.aisdk }), Struct({ ...id, ...apiFields.native }), Struct({ id: String })]),
    "How this model is called",
  ),
  capabilities: setting(Struct({ tools: Boolean, input: Strings, output: Strings }), "What it accepts and produces"),
  request: setting(
    Struct({ ...requestFields, variant: setting(String, "Variant that applies by default") }),
    "What goes with its requests",
  ),
  variants: setting(Schema.Array(Struct({ id: String, ...requestFields })), "Further ways to call it"),
  cost: setting(Union([Cost, Schema.Array(Cost)]), "Prices per million tokens"),
  disabled: setting(Boolean, "Don't offer the model"),
  limit: setting(
    Struct({
      context: Schema.optionalKey(Int),
      input: Schema.optionalKey(Int),
      output: Schema.optionalKey(Int),
    }).annotate({ identifier: "ConfigV2.Model.Limit" }),
    "Token limits",
  ),
}).annotate({ identifier: "ConfigV2.Model" })
export type Model = typeof Model.Type

export const Info = Struct({
  name: setting(String, "Display name"),
  env: setting(Strings, "Environment variables that may hold the key"),
  api: setting(Union([Struct(apiFields.aisdk), Struct(apiFields.native)]), "How its models are called"),
  request: setting(Request, "What goes with all requests"),
  models: setting(Record(String, Model), "Its models"),
}).annotate({ identifier: "ConfigV2.Provider" })
export type Info = typeof Info.Type
