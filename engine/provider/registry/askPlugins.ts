/** What the plugins of a directory know of providers: their models, and how the user is logged in. */
import { Effect } from "effect"
import * as Auth from "../../foundation/credential/Auth.ts"
import * as Plugin from "../../plugin/Plugin.ts"
import { credentialOf, type Surroundings } from "../loader/Loader.ts"
import * as ModelV2 from "../ModelV2.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import { attempt } from "./attempt.ts"
import { isDisabled } from "./isProviderAllowed.ts"
import { toPublicInfo, withCompleteModels } from "./publicInfo.ts"
import { mergeOptions, type RegistryDraft, setModels } from "./RegistryDraft.ts"

type Models = ProviderV1.Info["models"]

const packagesOf = (models: Models) => Object.values(models).map(({ api }) => api.npm)

/**
 * The key under which a plugin lists a model becomes its id, whatever id or owner the model itself
 * names. For the api it is the other way round: an id given there wins, and the key `own` is used
 * just where the api has none.
 */
const ownedBy = (provider: ProviderV1.Info, models: Models): Models => {
  const owned = Object.entries(models).map(([key, model]) => {
    const named = { ...model, id: ModelV2.ID.make(key), providerID: ProviderV2.ID.make(provider.id) }
    // A model that the provider knows by the same name needn't repeat it.
    return [key, { ...named, api: Object.assign({ id: key }, named.api) }] as const
  })
  return withCompleteModels({ ...provider, models: Object.fromEntries(owned) }).models
}

/** Gives the client packages that the lists bring in. They are as trustworthy as the plugins, which run already. */
export const askForModels = Effect.fnUntraced(function* (draft: RegistryDraft, surroundings: Surroundings) {
  const { config, credentials, directory } = surroundings
  const packages: Array<string> = []
  for (const { provider: hook } of yield* Plugin.use.list()) {
    const record = hook && draft.known.get(hook.id)
    // A provider that stands in the configuration alone isn't in the draft yet at this point, so
    // its hook is passed over.
    if (!hook?.models || !record || isDisabled(config, hook.id)) continue
    const { id, models: list } = hook
    const found = yield* attempt("the plugin's model list", { provider: id, directory }, () =>
      list(toPublicInfo(record), { auth: credentialOf(credentials, id) }),
    )
    // After a failure the models known so far stay as they are.
    if (!found) continue
    const models = ownedBy(record, found as Models)
    const published = packagesOf(record.models)
    // Packages that the provider's models used before are left out: a list naming `x` and `y` over
    // a record that uses `x` adds `y`. A name can be added twice; the caller makes a set of them.
    packages.push(...packagesOf(models).filter((name) => !published.includes(name)))
    setModels(draft, id, models)
  }
  return packages
})

export const askForLogins = Effect.fnUntraced(function* (draft: RegistryDraft, surroundings: Surroundings) {
  const { config, credentials, directory } = surroundings
  const auth = yield* Auth.Service
  // A loader gets a function that returns a promise, so the effect has to be run by hand, with the
  // context of this one. The login is read anew at each call.
  const run = Effect.runPromiseWith(yield* Effect.context<never>())
  for (const { auth: hook } of yield* Plugin.use.list()) {
    const record = hook && draft.known.get(hook.provider)
    const isLoggedIn = hook && !isDisabled(config, hook.provider) && credentialOf(credentials, hook.provider)
    if (!hook?.loader || !record || !isLoggedIn) continue
    const { loader, provider } = hook
    // The wrapping object tells a loader that returns nothing from one that failed: the first
    // still makes the provider available, with no options added, the second changes nothing.
    const found = yield* attempt("the login", { provider, directory }, async () => ({
      options: await loader(() => run(auth.get(provider)), toPublicInfo(record)),
    }))
    if (found) mergeOptions(draft, provider, found.options)
  }
})
