/** The models that a session can use and the providers that serve them, as plain records. */
import { Schema } from "effect"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import * as ModelV2 from "./ModelV2.ts"
import * as ProviderV2 from "./ProviderV2.ts"

const { Boolean, Finite, String } = Schema

const anything = Schema.Record(String, Schema.Unknown)

export const ApiInfo = Schema.Struct({
  /** The model's name at the provider. */
  id: String,
  /** The base address; may be empty. */
  url: String,
  /** The client package, or the `file://` address of a local one. */
  npm: String,
  /** The protocol, where a provider speaks several: "chat", "responses" or "messages". */
  endpoint: optionalOmitted(Schema.Literals(["chat", "responses", "messages"])),
}).annotate({ identifier: "ProviderApiInfo" })
export type ApiInfo = typeof ApiInfo.Type

export const Modalities = Schema.Struct({
  text: Boolean,
  audio: Boolean,
  image: Boolean,
  video: Boolean,
  pdf: Boolean,
}).annotate({ identifier: "ProviderModalities" })
export type Modalities = typeof Modalities.Type

/** Usually "reasoning", "reasoning_content" or "reasoning_text". */
export const InterleavedField = String.annotate({ identifier: "ProviderInterleavedField" })

/** Whether earlier reasoning is sent back, and in which field of the answer that it led to. */
export const Interleaved = Schema.Union([Boolean, Schema.Struct({ field: InterleavedField })]).annotate({
  identifier: "ProviderInterleaved",
})
export type Interleaved = typeof Interleaved.Type

export const Capabilities = Schema.Struct({
  temperature: Boolean,
  reasoning: Boolean,
  attachment: Boolean,
  toolcall: Boolean,
  input: Modalities,
  output: Modalities,
  interleaved: Interleaved,
}).annotate({ identifier: "ProviderCapabilities" })
export type Capabilities = typeof Capabilities.Type

export const CacheCost = Schema.Struct({ read: Finite, write: Finite }).annotate({ identifier: "ProviderCacheCost" })

const prices = { input: Finite, output: Finite, cache: CacheCost }

/** The prices of requests whose context exceeds `size` tokens. */
export const CostTier = Schema.Struct({
  ...prices,
  tier: Schema.Struct({ type: Schema.Literal("context"), size: Finite }),
}).annotate({ identifier: "ProviderCostTier" })
export type CostTier = typeof CostTier.Type

/** Prices per million tokens. */
export const Cost = Schema.Struct({
  ...prices,
  tiers: optionalOmitted(Schema.Array(CostTier)),
  /** The prices above 200,000 tokens where no tier applies. */
  experimentalOver200K: optionalOmitted(Schema.Struct(prices)),
}).annotate({ identifier: "ProviderCost" })
export type Cost = typeof Cost.Type

/** In tokens; 0 where nobody said. */
export const Limit = Schema.Struct({
  context: Finite,
  input: optionalOmitted(Finite),
  output: Finite,
}).annotate({ identifier: "ProviderLimit" })
export type Limit = typeof Limit.Type

export const Model = Schema.Struct({
  id: ModelV2.ID,
  providerID: ProviderV2.ID,
  api: ApiInfo,
  name: String,
  family: optionalOmitted(String),
  capabilities: Capabilities,
  cost: Cost,
  limit: Limit,
  status: Schema.Literals(["alpha", "beta", "deprecated", "active"]),
  /** For the client package, over those of the provider. */
  options: anything,
  headers: Schema.Record(String, String),
  /** As the catalogue gives it, or empty. */
  release_date: String,
  /** Sets of options from which the user chooses one for each message, such as levels of reasoning. */
  variants: optionalOmitted(Schema.Record(String, anything)),
}).annotate({ identifier: "Model" })
export type Model = typeof Model.Type

export const Info = Schema.Struct({
  id: ProviderV2.ID,
  name: String,
  /** What made the provider available. */
  source: Schema.Literals(["env", "config", "custom", "api"]),
  /** Environment variables that can hold the key, the preferred one first. */
  env: Schema.Array(String),
  key: optionalOmitted(String),
  /** For the client package. */
  options: anything,
  models: Schema.Record(String, Model),
}).annotate({ identifier: "Provider" })
export type Info = typeof Info.Type
