/*
 * Fills a registry draft in two steps. The first runs the loaders, hands their models and options
 * to the draft and collects their functions by provider id. The second takes the discoveries
 * collected there and asks each provider that is available by then for further models. Both work
 * on the same draft, so the order matters. Loaders and searches run one after another, not side by
 * side.
 */
import { Effect } from "effect"
import { customLoaders } from "../loader/customLoaders.ts"
import type { Loaded, Surroundings } from "../loader/Loader.ts"
import { attempt } from "./attempt.ts"
import { isDisabled, isProviderAllowed } from "./isProviderAllowed.ts"
import { mergeOptions, type RegistryDraft, setModels } from "./RegistryDraft.ts"
import type { GetModel, GetValues } from "./RegistryState.ts"

type Discover = NonNullable<Loaded["discoverModels"]>

/** Runs the loaders of those providers that need one, and gives what these leave for later. */
export const prepareProviders = Effect.fnUntraced(function* (draft: RegistryDraft, surroundings: Surroundings) {
  const { config, directory } = surroundings
  const modelLoaders = new Map<string, GetModel>()
  const varsLoaders = new Map<string, GetValues>()
  const discoveries = new Map<string, Discover>()
  for (const [id, load] of customLoaders) {
    const record = draft.known.get(id)
    // Just the list of disabled providers counts here. The list of enabled ones is consulted in
    // `discoverModels`.
    if (!record || isDisabled(config, id)) continue
    const subject = { provider: id, directory }
    // The async wrapper turns even a synchronous throw of the loader into a rejected promise, so
    // `attempt` has one kind of failure to deal with.
    const loaded = yield* attempt("the preparation", subject, async () => load(record, surroundings))
    // Comes before the check below: the loader's models count even when its options and functions
    // are then passed over.
    if (loaded?.models) setModels(draft, id, loaded.models)
    // The rest is taken only from a loader that asks for its provider to be loaded, or for a
    // provider that the draft already has as available.
    if (!loaded || !(loaded.autoload || draft.available.has(id))) continue
    if (loaded.getModel) modelLoaders.set(id, loaded.getModel)
    if (loaded.vars) varsLoaders.set(id, loaded.vars)
    if (loaded.discoverModels) discoveries.set(id, loaded.discoverModels)
    mergeOptions(draft, id, loaded.options)
  }
  return { modelLoaders, varsLoaders, discoveries }
})

/** Adds the models that providers tell of when they are asked. Those that are known already stay as they are. */
export const discoverModels = Effect.fnUntraced(function* (
  draft: RegistryDraft,
  { config, directory }: Surroundings,
  discoveries: ReadonlyMap<string, Discover>,
) {
  for (const [id, discover] of discoveries) {
    // Looked up only now, because a discovery may have been collected for a provider that isn't
    // among the available ones.
    const provider = draft.available.get(id)
    if (!provider || !isProviderAllowed(config, id)) continue
    const found = yield* attempt("the search for models", { provider: id, directory }, discover)
    // The last spread lets known models win over found ones, and the first keeps them in front:
    // known a, b and found b, c give a, b, c with the known b. Without the first the order would
    // be b, c, a.
    setModels(draft, id, { ...provider.models, ...found, ...provider.models })
  }
})
