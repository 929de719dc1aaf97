/** Providers of models: the user's own, and changes to those of the catalogue. */
import { Schema } from "effect"
import { FreeMap, PositiveInt, setting, StringMap, Strings } from "./values.ts"

export const ModelStatus = Schema.Literals(["alpha", "beta", "deprecated", "active"])

const prices = {
  input: Schema.Finite,
  output: Schema.Finite,
  cache_read: Schema.optionalKey(Schema.Finite),
  cache_write: Schema.optionalKey(Schema.Finite),
}

const Cost = Schema.Struct({
  ...prices,
  context_over_200k: setting(Schema.Struct(prices), "Prices of requests whose context exceeds 200,000 tokens"),
})

const Limit = Schema.Struct({
  context: Schema.Finite,
  input: Schema.optionalKey(Schema.Finite),
  output: Schema.Finite,
})

const Media = Schema.Array(Schema.Literals(["text", "audio", "image", "video", "pdf"]))

const Interleaved = Schema.Union([Schema.Boolean, Schema.String, Schema.Struct({ field: Schema.String })])

const Variant = Schema.StructWithRest(Schema.Struct({ disabled: setting(Schema.Boolean, "Remove the variant") }), [
  FreeMap,
])

export const Model = Schema.Struct({
  id: setting(Schema.String, "Model id sent to the API; the entry's key by default"),
  name: setting(Schema.String, "Display name"),
  family: setting(Schema.String, "Model family"),
  release_date: setting(Schema.String, "Release date"),
  attachment: setting(Schema.Boolean, "Accepts attachments"),
  reasoning: setting(Schema.Boolean, "Is a reasoning model"),
  temperature: setting(Schema.Boolean, "Accepts a temperature"),
  tool_call: setting(Schema.Boolean, "Accepts tool calls"),
  interleaved: setting(Interleaved, "Reasoning comes interleaved with the output, in the response field of this name"),
  cost: setting(Cost, "Prices per million tokens"),
  limit: setting(Limit, "Token limits"),
  modalities: setting(
    Schema.Struct({ input: setting(Media, "Media it reads"), output: setting(Media, "Media it produces") }),
    "Kinds of media",
  ),
  experimental: setting(Schema.Boolean, "Marks the model experimental"),
  status: setting(ModelStatus, "Release status"),
  provider: setting(
    Schema.Struct({ npm: Schema.optionalKey(Schema.String), api: Schema.optionalKey(Schema.String) }),
    "Model SDK package and API address of this model alone",
  ),
  options: setting(FreeMap, "Model options"),
  headers: setting(StringMap, "Further request headers"),
  variants: setting(Schema.Record(Schema.String, Variant), "Options of each named variant"),
})

const timeout = Schema.Union([PositiveInt, Schema.Literal(false)])

const Options = Schema.StructWithRest(
  Schema.Struct({
    apiKey: setting(Schema.String, "API key"),
    baseURL: setting(Schema.String, "Base address in place of the provider's"),
    enterpriseUrl: setting(Schema.String, "GitHub Enterprise address for the Copilot login"),
    setCacheKey: setting(Schema.Boolean, "Always or never send a prompt-cache key, whatever the model SDK"),
    timeout: setting(timeout, "Milliseconds allowed for a whole request; false disables the limit"),
    headerTimeout: setting(timeout, "Milliseconds to wait for the response headers; false disables the limit"),
    chunkTimeout: setting(PositiveInt, "Milliseconds allowed between two streamed chunks"),
  }),
  [FreeMap],
)

export const Info = Schema.Struct({
  api: setting(Schema.String, "Base address of the provider's API"),
  name: setting(Schema.String, "Display name"),
  env: setting(Strings, "Environment variables that may hold the API key"),
  id: setting(Schema.String, "Identifier"),
  npm: setting(Schema.String, "Package of the model SDK that serves this provider's models"),
  whitelist: setting(Strings, "Keep only these model ids"),
  blacklist: setting(Strings, "Remove these model ids"),
  options: setting(Options, "Options given to the model SDK"),
  models: setting(Schema.Record(Schema.String, Model), "Further models and changes to those of the catalogue"),
}).annotate({ identifier: "ProviderConfig" })
