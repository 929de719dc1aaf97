/** The providers and models that an organisation offers to its members, as its server describes them. */
import { Effect, Schema, Struct } from "effect"
import type * as ConfigProviderV1 from "../../config/document/ConfigProviderV1.ts"
import * as ConfigV1 from "../../config/document/ConfigV1.ts"
import * as ConfigProviderOptionsV1 from "../../config/next/ConfigProviderOptionsV1.ts"
import { askProvider, refused } from "../../foundation/login/askProvider.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import type { CatalogDraft, MutableModel, MutableProvider } from "../../provider/next/catalog/catalogDraft.ts"
import type * as Credential from "../../provider/next/Credential.ts"
import { cost, released } from "../../provider/next/plugins/cataluxModel.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import { integrationID } from "./hostedLogin.ts"

type Provider = typeof ConfigProviderV1.Info.Type
type Model = typeof ConfigProviderV1.Model.Type
export type Providers = NonNullable<ConfigV1.Info["provider"]>

const decode = Schema.decodeUnknownEffect(Schema.Struct({ config: ConfigV1.Info }))

export const fetchProviders = Effect.fnUntraced(function* (server: string, credential: Credential.Value) {
  const { orgID } = credential.metadata ?? {}
  const token = credential.type === "key" ? credential.key : credential.access
  const headers = { authorization: `Bearer ${token}`, ...(typeof orgID === "string" && { "x-org-id": orgID }) }
  const answer = yield* askProvider(`${server}/api/config`, { headers })
  if (answer.status === 404) return {}
  if (!answer.ok) return yield* refused("The organisation's configuration can't be read", answer)
  return (yield* decode(answer.fields)).config.provider ?? {}
})

const apiOf = (npm: string | undefined, url: string | undefined) => {
  const address = url !== undefined && { url }
  return npm === undefined
    ? ({ type: "native", ...address, settings: {} } as const)
    : ({ type: "aisdk", package: npm, ...address } as const)
}

/** Keys stay out of bodies. */
const bodyOf = (options: Readonly<Record<string, unknown>> = {}): Readonly<Record<string, unknown>> =>
  structuredClone(Struct.omit(options, ["apiKey", "headers"]))

const headersIn = (options: Readonly<Record<string, unknown>> = {}) =>
  Object.fromEntries(Object.entries(options["headers"] ?? {}).filter(([, value]) => typeof value === "string"))

const changeProvider = (draft: MutableProvider, { name, npm, api, options }: Provider): void => {
  draft.integrationID = integrationID
  if (name !== undefined) draft.name = name
  draft.api = apiOf(npm, api)
  Object.assign(draft.request.headers, headersIn(options))
  Object.assign(draft.request.body, bodyOf(options))
}

const changeModel = (draft: MutableModel, model: Model, providerPackage: string | undefined): void => {
  const { id, name, family, provider, modalities, variants, limit, status = "active" } = model
  const { request } = ConfigProviderOptionsV1.get(provider?.npm ?? providerPackage)
  if (family !== undefined) draft.family = ModelV2.Family.make(family)
  if (name !== undefined) draft.name = name
  if (id !== undefined) draft.api.id = ModelV2.ID.make(id)
  if (provider) draft.api = { id: draft.api.id, ...apiOf(provider.npm, provider.api) }
  if (model.tool_call !== undefined) draft.capabilities.tools = model.tool_call
  if (modalities?.input) draft.capabilities.input = [...modalities.input]
  if (modalities?.output) draft.capabilities.output = [...modalities.output]
  Object.assign(draft.request.headers, model.headers)
  Object.assign(draft.request.body, request(bodyOf(model.options)))
  if (variants)
    draft.variants = Object.entries(variants).map(([name, options]) => ({
      id: ModelV2.VariantID.make(name),
      headers: headersIn(options),
      body: request(bodyOf(options)) as MutableModel["request"]["body"],
    }))
  if (model.release_date !== undefined) draft.time.released = released(model.release_date)
  if (model.cost) draft.cost = structuredClone(cost(model.cost)) as MutableModel["cost"]
  draft.status = status
  draft.enabled = status !== "deprecated"
  if (limit) draft.limit = { ...limit }
}

export const addProviders = ({ provider, model }: CatalogDraft, providers: Providers): void => {
  for (const [name, entry] of Object.entries(providers)) {
    const id = ProviderV2.ID.make(name)
    provider.update(id, (draft) => changeProvider(draft, entry))
    for (const [modelID, changes] of Object.entries(entry.models ?? {}))
      model.update(id, ModelV2.ID.make(modelID), (draft) => changeModel(draft, changes, entry.npm))
  }
}
