/** Providers and models as the user configures them, over what is known of them otherwise. */
import type * as ConfigProviderV1 from "../../config/document/ConfigProviderV1.ts"
import { interleaved, modalities } from "../catalog/fromCatalux.ts"
import type * as Catalux from "../catalog/CataluxDocument.ts"
import { defaultPackage } from "../client/clientPackages.ts"
import { deepMerge } from "../deepMerge.ts"
import * as ModelV2 from "../ModelV2.ts"
import { own } from "../own.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import { variants } from "../transform/variants.ts"
import type { Variants } from "../transform/variantShapes.ts"

export type ConfiguredProvider = typeof ConfigProviderV1.Info.Type
type ConfiguredModel = typeof ConfigProviderV1.Model.Type

/** Merges configured variants into others, without those that are switched off. */
export const withConfiguredVariants = (known: Variants, configured: ConfiguredModel["variants"] = {}): Variants =>
  Object.fromEntries(
    Object.entries(deepMerge(known, configured)).flatMap(([name, { disabled, ...options }]) =>
      disabled === true ? [] : [[name, options]],
    ),
  )

/**
 * For the package and the address, the user's word on the model comes before that on the provider,
 * then what the known model has, then the catalogue's entry for the provider. The last two come in
 * this order because a single model may differ from its provider.
 */
const apiOf = (key: string, model: ConfiguredModel, { provider, published, existing }: Origin): ProviderV1.ApiInfo => ({
  id: model.id ?? existing?.api.id ?? key,
  npm: model.provider?.npm ?? provider.npm ?? existing?.api.npm ?? published?.npm ?? defaultPackage,
  url: model.provider?.api ?? provider.api ?? existing?.api.url ?? published?.api ?? "",
})

/**
 * One object stands in for every model that falls back to it, so it must not be changed in place.
 */
const textOnly = modalities(["text"])

const capabilitiesOf = (
  model: ConfiguredModel,
  api: ProviderV1.ApiInfo,
  existing: ProviderV1.Capabilities | undefined,
): ProviderV1.Capabilities => {
  const { input, output } = model.modalities ?? {}
  // A model that is known already has its own answer, even if that is `false`, and keeps it. The
  // guess from the name is for unknown models on the default package.
  const hasHiddenReasoning = !existing && api.npm === defaultPackage && api.id.includes("deepseek")
  return {
    temperature: model.temperature ?? existing?.temperature ?? false,
    reasoning: model.reasoning ?? existing?.reasoning ?? false,
    attachment: model.attachment ?? existing?.attachment ?? false,
    toolcall: model.tool_call ?? existing?.toolcall ?? true,
    input: input ? modalities(input) : (existing?.input ?? textOnly),
    output: output ? modalities(output) : (existing?.output ?? textOnly),
    interleaved:
      interleaved(model.interleaved) ?? existing?.interleaved ?? (hasHiddenReasoning && { field: "reasoning_content" }),
  }
}

/**
 * Prices are filled in one by one, and a configured 0 counts as given. With `{ input: 5, output: 6
 * }` over a known model, the cache prices remain that model's.
 */
const costOf = ({ cost }: ConfiguredModel, existing: ProviderV1.Cost | undefined): ProviderV1.Cost => ({
  input: cost?.input ?? existing?.input ?? 0,
  output: cost?.output ?? existing?.output ?? 0,
  cache: {
    read: cost?.cache_read ?? existing?.cache.read ?? 0,
    write: cost?.cache_write ?? existing?.cache.write ?? 0,
  },
})

const limitOf = ({ limit }: ConfiguredModel, existing: ProviderV1.Limit | undefined): ProviderV1.Limit => {
  // An unknown input limit is left out of the result and not set to 0, unlike the other two.
  const input = limit?.input ?? existing?.input
  return {
    context: limit?.context ?? existing?.context ?? 0,
    ...(input !== undefined && { input }),
    output: limit?.output ?? existing?.output ?? 0,
  }
}

/** What was declared for the model holds for its own client package only. */
const variantsOf = (record: ProviderV1.Model, configured: ConfiguredModel, existing: ProviderV1.Model | undefined) => {
  const generated = variants(record)
  // If the user moves a model to another package, the variants declared for the old one are
  // dropped and those generated for the new one are used.
  const declared = existing?.api.npm === record.api.npm ? existing.variants : undefined
  const base = declared ?? generated
  const { none } = generated
  const isZhipu = /zai|zhipuai/.test(record.providerID)
  // Declared variants replace the generated ones as a whole and may lack `none`, so it is put back
  // here. It goes underneath: a declared `none` wins over it, and the configured one over both.
  return withConfiguredVariants(isZhipu && none ? deepMerge({ none }, base) : base, configured.variants)
}

interface Origin {
  readonly provider: ConfiguredProvider
  /** The catalogue's own entry. */
  readonly published: Catalux.Provider | undefined
  /**
   * The model that the entry refers to by its `id`, or by its key if it has none.
   */
  readonly existing: ProviderV1.Model | undefined
}

const configuredModel = (
  providerID: ProviderV2.ID,
  [key, model]: readonly [string, ConfiguredModel],
  origin: Origin,
): ProviderV1.Model => {
  const { existing } = origin
  const api = apiOf(key, model, origin)
  // A second entry for a known model is named after its key, as two models with one name couldn't
  // be told apart in a list.
  const isRenamed = model.id !== undefined && model.id !== key
  const record: ProviderV1.Model = {
    id: ModelV2.ID.make(key),
    providerID,
    api,
    status: model.status ?? existing?.status ?? "active",
    name: model.name ?? (isRenamed ? key : (existing?.name ?? key)),
    capabilities: capabilitiesOf(model, api, existing?.capabilities),
    cost: costOf(model, existing?.cost),
    options: deepMerge(existing?.options ?? {}, model.options ?? {}),
    limit: limitOf(model, existing?.limit),
    headers: deepMerge(existing?.headers ?? {}, model.headers ?? {}),
    family: model.family ?? existing?.family ?? "",
    release_date: model.release_date ?? existing?.release_date ?? "",
  }
  // Variants come last because they are generated from the finished record, with its package and
  // capabilities.
  return { ...record, variants: variantsOf(record, model, existing) }
}

export const configuredProvider = (
  id: string,
  provider: ConfiguredProvider,
  known: { readonly record: ProviderV1.Info | undefined; readonly published: Catalux.Provider | undefined },
): ProviderV1.Info => {
  const { record, published } = known
  const providerID = ProviderV2.ID.make(id)
  // Starts as the known record's own object, which directories may share, so the loop makes a new
  // one for each model and doesn't add to it.
  let models = record?.models ?? {}
  for (const [key, model] of Object.entries(provider.models ?? {})) {
    // Looks among the models built so far, which makes the order of the configuration count. If
    // `m1` is configured before `m2: { id: "m1" }`, then `m2` inherits the configured `m1`; the
    // other way round it gets the one known before.
    const existing = own(models, model.id ?? key)
    models = { ...models, [key]: configuredModel(providerID, [key, model], { provider, published, existing }) }
  }
  // The source is provisional: a variable or a stored key that is found later puts its own in
  // place of it.
  return {
    id: providerID,
    name: provider.name ?? record?.name ?? id,
    env: provider.env ?? record?.env ?? [],
    options: deepMerge(record?.options ?? {}, provider.options ?? {}),
    source: "config",
    models,
  }
}
