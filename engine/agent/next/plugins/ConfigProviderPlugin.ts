/** The providers and models that the configuration changes or adds. */
import { Effect } from "effect"
import * as ConfigV2 from "../../../config/next/ConfigV2.ts"
import type * as ConfigProviderV2 from "../../../config/next/document/ConfigProviderV2.ts"
import { IntegrationID } from "../../../provider/integrationIDs.ts"
import * as ModelV2 from "../../../provider/ModelV2.ts"
import type { CatalogDraft, MutableModel, MutableProvider } from "../../../provider/next/catalog/catalogDraft.ts"
import type { IntegrationDraft } from "../../../provider/next/Integration.ts"
import * as ProviderV2 from "../../../provider/ProviderV2.ts"
import { define } from "../PluginHost.ts"

type Providers = ReadonlyArray<readonly [id: string, entry: ConfigProviderV2.Info]>

const providersIn = (entries: ReadonlyArray<ConfigV2.Entry>): Providers =>
  entries.flatMap(({ info }) => Object.entries(info?.providers ?? {}))

const declareIntegrations = ({ get, update, method }: IntegrationDraft, providers: Providers): void => {
  const connectable = new Set(providers.flatMap(([id, { env }]) => (env ? [id] : [])))
  for (const [name, entry] of providers) {
    const id = IntegrationID.make(name)
    if (!connectable.has(name) && !get(id)) continue
    update(id, (ref) => {
      ref.name = entry.name ?? ref.name
    })
    if (entry.env) method.update({ integrationID: id, method: { type: "env", names: [...entry.env] } })
  }
}

const mergeRequest = (request: MutableProvider["request"], changes: ConfigProviderV2.Request = {}): void => {
  Object.assign(request.headers, changes.headers)
  Object.assign(request.body, structuredClone(changes.body))
}

const changeVariants = (
  variants: MutableModel["variants"],
  changes: NonNullable<ConfigProviderV2.Model["variants"]>,
) => {
  for (const { id, ...request } of changes) {
    const present = variants.find((variant) => variant.id === id)
    const variant = present ?? { id: ModelV2.VariantID.make(id), headers: {}, body: {} }
    if (!present) variants.push(variant)
    mergeRequest(variant, request)
  }
}

const changeModel = (model: MutableModel, entry: ConfigProviderV2.Model): void => {
  const { family, name, api, capabilities, request, variants = [], cost, disabled, limit } = entry
  if (family !== undefined) model.family = ModelV2.Family.make(family)
  if (name !== undefined) model.name = name
  Object.assign(model.api, structuredClone(api))
  if (capabilities) model.capabilities = structuredClone(capabilities) as MutableModel["capabilities"]
  mergeRequest(model.request, request)
  if (request?.variant !== undefined) model.request.variant = request.variant
  changeVariants(model.variants, variants)
  if (cost)
    model.cost = [cost].flat().map(({ tier, input, output, cache }) => ({
      ...(tier && { tier: { ...tier } }),
      input,
      output,
      cache: { read: cache?.read ?? 0, write: cache?.write ?? 0 },
    }))
  if (disabled !== undefined) model.enabled = !disabled
  Object.assign(model.limit, limit)
}

const changeCatalogue = ({ provider, model }: CatalogDraft, providers: Providers): void => {
  for (const [name, entry] of providers) {
    const id = ProviderV2.ID.make(name)
    provider.update(id, (draft) => {
      if (entry.name !== undefined) draft.name = entry.name
      if (entry.api) draft.api = structuredClone(entry.api) as MutableProvider["api"]
      mergeRequest(draft.request, entry.request)
    })
    for (const [modelID, changes] of Object.entries(entry.models ?? {}))
      model.update(id, ModelV2.ID.make(modelID), (draft) => changeModel(draft, changes))
  }
}

export const ConfigProviderPlugin = define({
  id: "config-provider",
  effect: Effect.fnUntraced(function* ({ integration, catalog }) {
    const config = yield* ConfigV2.Service
    yield* integration.transform((draft) =>
      Effect.map(config.entries(), (entries) => declareIntegrations(draft, providersIn(entries))),
    )
    yield* catalog.transform((draft) =>
      Effect.map(config.entries(), (entries) => {
        const model = ConfigV2.latest(entries, "model")
        const named = model === undefined ? undefined : ModelV2.parse(model)
        if (named) draft.model.default.set(named.providerID, named.modelID)
        changeCatalogue(draft, providersIn(entries))
      }),
    )
  }),
})
