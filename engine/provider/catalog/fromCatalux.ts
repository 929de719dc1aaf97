/** Turns the entries of the public catalogue into the records of the registry. */
import { Schema, Struct } from "effect"
import * as ModelV2 from "../ModelV2.ts"
import * as ProviderV1 from "../ProviderV1.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import { defaultPackage } from "../client/clientPackages.ts"
import { deepMerge, isPlainRecord } from "../deepMerge.ts"
import { reasoningVariants } from "../transform/declaredVariants.ts"
import { variants } from "../transform/variants.ts"
import type * as Catalux from "./CataluxDocument.ts"

export const prices = ({ input = 0, output = 0, cache_read = 0, cache_write = 0 }: Partial<Catalux.Prices>) => ({
  input,
  output,
  cache: { read: cache_read, write: cache_write },
})

export const cost = (given: Partial<Catalux.Cost> = {}): ProviderV1.Cost => ({
  ...prices(given),
  ...(given.tiers && { tiers: given.tiers.map((tier) => ({ ...prices(tier), tier: tier.tier })) }),
  ...(given.context_over_200k && { experimentalOver200K: prices(given.context_over_200k) }),
})

export const modalities = (kinds: ReadonlyArray<string> = []): ProviderV1.Modalities => ({
  text: kinds.includes("text"),
  audio: kinds.includes("audio"),
  image: kinds.includes("image"),
  video: kinds.includes("video"),
  pdf: kinds.includes("pdf"),
})

export const interleaved = (given: Catalux.Model["interleaved"]): ProviderV1.Interleaved | undefined =>
  typeof given === "string" ? { field: given } : given

export const fromCataluxModel = (provider: Catalux.Provider, model: Catalux.Model): ProviderV1.Model => {
  const { context = 0, input, output = 0 } = model.limit ?? {}
  const record: ProviderV1.Model = {
    id: ModelV2.ID.make(model.id),
    providerID: ProviderV2.ID.make(provider.id),
    api: {
      id: model.id,
      url: model.provider?.api ?? provider.api ?? "",
      npm: model.provider?.npm ?? provider.npm ?? defaultPackage,
    },
    name: model.name,
    ...(model.family !== undefined && { family: model.family }),
    capabilities: {
      temperature: model.temperature ?? false,
      reasoning: model.reasoning ?? false,
      attachment: model.attachment ?? false,
      toolcall: model.tool_call ?? true,
      input: modalities(model.modalities?.input),
      output: modalities(model.modalities?.output),
      interleaved: interleaved(model.interleaved) ?? false,
    },
    cost: cost(model.cost),
    limit: { context, ...(input !== undefined && { input }), output },
    status: model.status ?? "active",
    options: {},
    headers: {},
    release_date: model.release_date ?? "",
  }
  return { ...record, variants: { ...(reasoningVariants(model, record) ?? variants(record)) } }
}

const inCamelCase = (key: string) => key.replace(/_([a-z])/g, (_, letter: string) => letter.toUpperCase())

/** The settings by which a mode differs, under the names that client packages use. */
export const modeOptions = (
  model: ProviderV1.Model,
  body?: Readonly<Record<string, unknown>>,
): ProviderV1.Model["options"] => {
  if (!body) return model.options
  const options = Object.fromEntries(Object.entries(body).map(([key, value]) => [inCamelCase(key), value]))
  const { reasoning, ...others } = options
  if (model.api.npm !== "@ai-sdk/openai" || !isPlainRecord(reasoning) || typeof reasoning["mode"] !== "string")
    return options
  return { ...others, reasoningMode: reasoning["mode"] }
}

const modelOfMode = (
  provider: Catalux.Provider,
  model: Catalux.Model,
  [mode, settings]: readonly [string, Catalux.Mode],
): ProviderV1.Model => {
  const base = fromCataluxModel(provider, model)
  return {
    ...base,
    id: ModelV2.ID.make(`${model.id}-${mode}`),
    name: `${model.name} ${mode.charAt(0).toUpperCase()}${mode.slice(1)}`,
    cost: settings.cost ? deepMerge(base.cost, cost(settings.cost)) : base.cost,
    options: modeOptions(base, settings.provider?.body),
    headers: settings.provider?.headers ?? base.headers,
  }
}

export const fromCataluxProvider = (provider: Catalux.Provider): ProviderV1.Info => ({
  id: ProviderV2.ID.make(provider.id),
  name: provider.name,
  source: "custom",
  env: [...(provider.env ?? [])],
  options: {},
  models: Object.fromEntries(
    Object.entries(provider.models).flatMap(([key, model]): ReadonlyArray<readonly [string, ProviderV1.Model]> => [
      [key, fromCataluxModel(provider, model)],
      ...Object.entries(model.experimental?.modes ?? {})
        .map((mode) => modelOfMode(provider, model, mode))
        .map((variant) => [variant.id, variant] as const),
    ]),
  ),
})

/** Models are looked at one by one, when somebody can use them. */
const isProvider = Schema.is(ProviderV1.Info.mapFields(Struct.omit(["models"])))

const tryToConvert = (entry: Catalux.Provider): ProviderV1.Info | undefined => {
  try {
    const provider = fromCataluxProvider(entry)
    return isProvider(provider) ? provider : undefined
  } catch {
    return undefined
  }
}

/** Every provider by its key. An entry that isn't one is left out: the catalogue comes from outside. */
export const catalogOf = (document: Catalux.CataluxDocument): ReadonlyMap<string, ProviderV1.Info> =>
  new Map(
    Object.entries(document).flatMap(([key, entry]) => {
      const provider = tryToConvert(entry)
      return provider ? [[key, provider] as const] : []
    }),
  )
