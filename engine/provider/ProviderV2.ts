/** Providers of models, as the newer generation of the engine describes them. */
import { Schema } from "effect"
import { apiFields, requestFields } from "../config/next/document/providerFields.ts"
import { optionalOmitted } from "../foundation/event/optionalOmitted.ts"
import { IntegrationID } from "./integrationIDs.ts"

const { String, Struct } = Schema

const idSchema = String.pipe(Schema.brand("ProviderV2.ID"))

/** Any text can name a provider. These are well known. */
export const ID = Object.assign(idSchema, {
  tessaret: idSchema.make("tessaret"),
  anthropic: idSchema.make("anthropic"),
  openai: idSchema.make("openai"),
  google: idSchema.make("google"),
  googleVertex: idSchema.make("google-vertex"),
  githubCopilot: idSchema.make("github-copilot"),
  amazonBedrock: idSchema.make("amazon-bedrock"),
  azure: idSchema.make("azure"),
  openrouter: idSchema.make("openrouter"),
  mistral: idSchema.make("mistral"),
  gitlab: idSchema.make("gitlab"),
})
export type ID = typeof idSchema.Type

export { apiFields, requestFields }

export const AISDK = Struct(apiFields.aisdk).annotate({ identifier: "Provider.AISDK" })
export const Native = Struct(apiFields.native).annotate({ identifier: "Provider.Native" })
export const Api = Schema.Union([AISDK, Native]).annotate({ identifier: "Provider.Api" })
export type Api = typeof Api.Type

export const Request = Struct(requestFields).annotate({ identifier: "Provider.Request" })
export type Request = typeof Request.Type

const info = Struct({
  id: ID,
  /** The one of the same name unless given. */
  integrationID: optionalOmitted(IntegrationID),
  name: String,
  disabled: optionalOmitted(Schema.Boolean),
  api: Api,
  request: Request,
}).annotate({ identifier: "ProviderV2.Info" })
export type Info = typeof info.Type

export const Info = Object.assign(info, {
  empty: (id: ID): Info => ({
    id,
    name: id,
    api: { type: "native", settings: {} },
    request: { headers: {}, body: {} },
  }),
})
