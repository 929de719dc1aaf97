/** What clients of the engine see of its providers. */
import { Schema } from "effect"
import type * as Config from "../../config/Config.ts"
import type { CataluxDocument } from "../catalog/CataluxDocument.ts"
import { catalogOf } from "../catalog/fromCatalux.ts"
import * as ModelV2 from "../ModelV2.ts"
import * as ProviderV1 from "../ProviderV1.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import { isProviderAllowed } from "./isProviderAllowed.ts"
import { defaultModelIDs } from "./modelOrder.ts"
import { toClientInfo } from "./publicInfo.ts"

const DefaultModelIDs = Schema.Record(Schema.String, ModelV2.ID)

/**
 * `all` may hold providers that are merely published in the catalogue, while `connected` names
 * those of the registry, so a client can tell the two apart.
 */
export const ListResult = Schema.Struct({
  all: Schema.Array(ProviderV1.Info),
  /** The model of each provider that is offered first. */
  default: DefaultModelIDs,
  connected: Schema.Array(ProviderV2.ID),
})
export type ListResult = typeof ListResult.Type

export const ConfigProvidersResult = Schema.Struct({
  providers: Schema.Array(ProviderV1.Info),
  default: DefaultModelIDs,
})
export type ConfigProvidersResult = typeof ConfigProvidersResult.Type

type Providers = Readonly<Record<string, ProviderV1.Info>>

/** All providers that may be used, those of the registry as they are there. */
export const listProviders = (
  registry: Providers,
  { document, config }: { readonly document: CataluxDocument; readonly config: Config.MergedConfig },
): ListResult => {
  // The configuration is applied to the catalogue alone. Registry entries are taken as they come.
  const published = [...catalogOf(document)].filter(([id]) => isProviderAllowed(config, id))
  // An entry of the registry replaces the whole one of the catalogue under the same id, without
  // merging their models. With a, b published and b, c in the registry, the result is a, the
  // registry's b, and c.
  const providers = { ...Object.fromEntries(published), ...registry }
  return {
    all: Object.values(providers).map(toClientInfo),
    default: defaultModelIDs(providers),
    connected: Object.values(registry).map(({ id }) => id),
  }
}

/**
 * Leaves the catalogue out, so both the providers and the default models come from the registry
 * alone.
 */
export const listConfigured = (registry: Providers): ConfigProvidersResult => ({
  providers: Object.values(registry).map(toClientInfo),
  default: defaultModelIDs(registry),
})
