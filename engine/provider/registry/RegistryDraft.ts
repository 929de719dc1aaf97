import type { ClientOptions } from "../client/Client.ts"
import { deepMerge } from "../deepMerge.ts"
import type * as ProviderV1 from "../ProviderV1.ts"

type Info = ProviderV1.Info

export interface Patch {
  readonly source: Info["source"]
  readonly key?: string | undefined
  readonly name?: string
  readonly env?: Info["env"]
  readonly options?: ClientOptions
}

/** A registry in the making: all providers that are known, and those that turned out to be available. */
export interface RegistryDraft {
  readonly known: Map<string, Info>
  /** In the order in which they became available. */
  readonly available: Map<string, Info>
}

export const draftOf = (known: ReadonlyMap<string, Info>): RegistryDraft => ({
  known: new Map(known),
  available: new Map(),
})

const withoutAbsent = (patch: Patch) =>
  Object.fromEntries(Object.entries(patch).filter(([, value]) => value !== undefined))

/** Makes a provider available, or changes one that is. Nothing happens to a provider that nobody knows. */
export const merge = ({ known, available }: RegistryDraft, id: string, patch: Patch): void => {
  const present = available.get(id) ?? known.get(id)
  if (present) available.set(id, deepMerge(present, withoutAbsent(patch)))
}

/** Adds options. Only what makes a provider available names itself as its source. */
export const mergeOptions = (draft: RegistryDraft, id: string, options: ClientOptions = {}): void =>
  merge(draft, id, { source: draft.available.get(id)?.source ?? "custom", options })

export const setModels = (draft: RegistryDraft, id: string, models: Info["models"]): void => {
  for (const records of [draft.known, draft.available]) {
    const present = records.get(id)
    if (present) records.set(id, { ...present, models })
  }
}
