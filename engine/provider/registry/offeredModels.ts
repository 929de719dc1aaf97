/** Which models of a provider are offered in the end, and with which variants. */
import { own } from "../own.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import { variants } from "../transform/variants.ts"
import { type ConfiguredProvider, withConfiguredVariants } from "./configuredProvider.ts"

/** They answer, but can't call tools. */
export const withoutTools = {
  openai: ["gpt-5-chat-latest"],
  "github-copilot": ["gpt-5-chat-latest"],
  openrouter: ["gpt-5-chat-latest", "openai/gpt-5-chat"],
} as const satisfies Readonly<Record<string, ReadonlyArray<string>>>

export interface Wishes {
  readonly configured: ConfiguredProvider | undefined
  readonly enableExperimentalModels: boolean
}

/**
 * The lists are matched against the key under which the provider holds the model, not against the
 * model's own id. A blacklisted key stays out even when it is whitelisted too. Without a whitelist
 * every key passes, while an empty one lets none through.
 */
const isOffered = (
  providerID: string,
  [key, { status }]: readonly [string, ProviderV1.Model],
  { configured, enableExperimentalModels }: Wishes,
): boolean =>
  !own<ReadonlyArray<string>>(withoutTools, providerID)?.includes(key) &&
  status !== "deprecated" &&
  (status !== "alpha" || enableExperimentalModels) &&
  !configured?.blacklist?.includes(key) &&
  (configured?.whitelist?.includes(key) ?? true)

const complete = (key: string, model: ProviderV1.Model, configured: ConfiguredProvider | undefined) => {
  // Variants are worked out only for a model that brings none. An empty record counts as brought
  // and stays empty.
  const known = model.variants ?? variants(model)
  const wishes = own(configured?.models, key)?.variants
  // An empty api id falls back on the model's id and then on the key. The spreads build new
  // objects, so the model passed in keeps its own fields.
  return {
    ...model,
    api: { ...model.api, id: model.api.id || model.id || key },
    variants: wishes ? withConfiguredVariants(known, wishes) : known,
  }
}

/**
 * Filters before completing, so variants are worked out just for models that stay.
 */
export const offeredModels = ({ id, models }: ProviderV1.Info, wishes: Wishes): ProviderV1.Info["models"] =>
  Object.fromEntries(
    Object.entries(models)
      .filter((entry) => isOffered(id, entry, wishes))
      .map(([key, model]) => [key, complete(key, model, wishes.configured)]),
  )
