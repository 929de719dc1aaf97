/** Models, as the newer generation of the engine describes them. */
import { Schema } from "effect"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import * as ProviderV2 from "./ProviderV2.ts"

const { Finite, Int, String, Struct } = Schema

/** Unique within its provider. */
export const ID = String.pipe(Schema.brand("ModelV2.ID"))
export type ID = typeof ID.Type

export const VariantID = String.pipe(Schema.brand("VariantID"))
export type VariantID = typeof VariantID.Type

export const Family = String.pipe(Schema.brand("Family"))
export type Family = typeof Family.Type

export const Ref = Struct({ id: ID, providerID: ProviderV2.ID, variant: optionalOmitted(VariantID) }).annotate({
  identifier: "Model.Ref",
})
export type Ref = typeof Ref.Type

/** "provider/model". The model's own id may have slashes. */
export const parse = (text: string): { readonly providerID: ProviderV2.ID; readonly modelID: ID } => {
  const [provider = "", ...model] = text.split("/")
  return { providerID: ProviderV2.ID.make(provider), modelID: ID.make(model.join("/")) }
}

/** Media are "text", "audio", "image", "video" and "pdf", and what else the catalogue names. */
export const Capabilities = Struct({
  tools: Schema.Boolean,
  input: Schema.Array(String),
  output: Schema.Array(String),
}).annotate({ identifier: "Model.Capabilities" })
export type Capabilities = typeof Capabilities.Type

/** Prices per million tokens. Those of a tier hold for calls whose context exceeds `size` tokens. */
export const Cost = Struct({
  tier: optionalOmitted(Struct({ type: Schema.Literal("context"), size: Int })),
  input: Finite,
  output: Finite,
  cache: Struct({ read: Finite, write: Finite }),
}).annotate({ identifier: "Model.Cost" })
export type Cost = typeof Cost.Type

/** `id` is the model's name at the provider. */
export const Api = Schema.Union([
  Struct({ id: ID, ...ProviderV2.apiFields.aisdk }),
  Struct({ id: ID, ...ProviderV2.apiFields.native }),
]).annotate({ identifier: "Model.Api" })
export type Api = typeof Api.Type

const info = Struct({
  id: ID,
  providerID: ProviderV2.ID,
  family: optionalOmitted(Family),
  name: String,
  api: Api,
  capabilities: Capabilities,
  /** `variant` applies when a caller asks for none. */
  request: Struct({ ...ProviderV2.requestFields, variant: optionalOmitted(String) }),
  variants: Schema.Array(Struct({ id: VariantID, ...ProviderV2.requestFields })),
  /** In milliseconds since 1970; 0 when nobody knows. */
  time: Struct({ released: Finite }),
  /** The base price, then the tiers. */
  cost: Schema.Array(Cost),
  status: Schema.Literals(["alpha", "beta", "deprecated", "active"]),
  enabled: Schema.Boolean,
  /** In tokens. */
  limit: Struct({ context: Int, input: optionalOmitted(Int), output: Int }),
}).annotate({ identifier: "ModelV2.Info" })
export type Info = typeof info.Type

export const Info = Object.assign(info, {
  empty: (providerID: ProviderV2.ID, modelID: ID): Info => ({
    id: modelID,
    providerID,
    name: modelID,
    api: { id: modelID, type: "native", settings: {} },
    capabilities: { tools: false, input: [], output: [] },
    request: { headers: {}, body: {} },
    variants: [],
    time: { released: 0 },
    cost: [],
    status: "active",
    enabled: true,
    limit: { context: 0, output: 0 },
  }),
})
