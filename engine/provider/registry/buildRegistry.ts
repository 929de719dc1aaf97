/**
 * Finds out what a directory can use: the catalogue, the plugins, the configuration, the environment and the stored
 * credentials each have their say, in this order, and the configuration has the last word. What one provider's plugin or
 * loader gets wrong keeps no other provider from working.
 */
import { Cause, Effect } from "effect"
import * as Config from "../../config/Config.ts"
import { waitFor } from "../../config/Patience.ts"
import * as Auth from "../../foundation/credential/Auth.ts"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"
import { errorFormat } from "../../foundation/error/errorFormat.ts"
import * as Env from "../../foundation/instance/Env.ts"
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import * as Plugin from "../../plugin/Plugin.ts"
import * as Catalux from "../catalog/Catalux.ts"
import type { CataluxDocument } from "../catalog/CataluxDocument.ts"
import { catalogOf } from "../catalog/fromCatalux.ts"
import type { Install } from "../client/loadPackage.ts"
import { customLoaders } from "../loader/customLoaders.ts"
import { credentialOf, firstOf, type Loader, type Surroundings } from "../loader/Loader.ts"
import * as ModelV2 from "../ModelV2.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import { configuredProvider } from "./configuredProvider.ts"
import { isDisabled, isProviderAllowed } from "./isProviderAllowed.ts"
import { offeredModels } from "./offeredModels.ts"
import { toPublicInfo, withCompleteModels } from "./publicInfo.ts"
import { draftOf, merge, mergeOptions, type RegistryDraft, setModels } from "./RegistryDraft.ts"
import type { RegistryState } from "./RegistryState.ts"

type Models = ProviderV1.Info["models"]

/** Runs code that belongs to one provider. Its failure is written down and gives nothing. */
const attempt = <A>(what: string, { directory }: InstanceContext, provider: string, work: () => Promise<A>) =>
  Effect.tryPromise(work).pipe(
    waitFor(`${what} of ${provider}`, `${what} of ${provider} in ${directory}`),
    Effect.catchCause((cause) => {
      if (Cause.hasInterruptsOnly(cause)) return Effect.interrupt
      const error = errorFormat(Cause.squash(cause))
      return Effect.as(Effect.logError(`${what} of a provider failed`, { provider, error }), undefined)
    }),
  )

/** The packages that the user's configuration names. */
const configuredPackages = ({ provider = {} }: Config.MergedConfig): ReadonlyArray<string> =>
  Object.values(provider)
    .flatMap(({ npm, models = {} }) => [npm, ...Object.values(models).map((model) => model.provider?.npm)])
    .filter((name) => name !== undefined)

const packagesOf = (models: Models = {}) => Object.values(models).map(({ api }) => api.npm)

/** Plugins may list the models of a provider. Gives the packages that they bring in: plugins are trusted already. */
const askPluginsForModels = Effect.fnUntraced(function* (
  draft: RegistryDraft,
  { config, credentials }: Surroundings,
  instance: InstanceContext,
) {
  const packages: Array<string> = []
  for (const { provider: hook } of yield* Plugin.use.list()) {
    const record = hook && draft.known.get(hook.id)
    if (!hook?.models || !record || isDisabled(config, hook.id)) continue
    const list = hook.models
    const found = yield* attempt("the plugin's model list", instance, hook.id, () =>
      list(toPublicInfo(record), { auth: credentialOf(credentials, hook.id) }),
    )
    if (!found) continue
    const models = Object.fromEntries(
      Object.entries(found as Models).map(([key, model]) => [
        key,
        { ...model, id: ModelV2.ID.make(key), providerID: ProviderV2.ID.make(hook.id) },
      ]),
    )
    const published = packagesOf(record.models)
    packages.push(...packagesOf(models).filter((name) => !published.includes(name)))
    setModels(draft, hook.id, models)
  }
  return packages
})

const addConfigured = (draft: RegistryDraft, { provider = {} }: Config.MergedConfig, document: CataluxDocument) => {
  for (const [id, configured] of Object.entries(provider)) {
    const published = Object.hasOwn(document, id) ? document[id] : undefined
    draft.known.set(id, configuredProvider(id, configured, { record: draft.known.get(id), published }))
  }
}

const useEnvironment = (draft: RegistryDraft, { config, env }: Surroundings) => {
  for (const [id, { env: names }] of draft.known) {
    const value = firstOf(env, ...names)
    // Of several variables, nobody knows which one is the key.
    if (value && !isDisabled(config, id))
      merge(draft, id, { source: "env", key: names.length === 1 ? value : undefined })
  }
}

const useCredentials = (draft: RegistryDraft, { config, credentials }: Surroundings) => {
  for (const [id, credential] of Object.entries(credentials))
    if (credential?.type === "api" && !isDisabled(config, id)) merge(draft, id, { source: "api", key: credential.key })
}

const useLogins = Effect.fnUntraced(function* (
  draft: RegistryDraft,
  { config, credentials }: Surroundings,
  instance: InstanceContext,
) {
  const auth = yield* Auth.Service
  const run = Effect.runPromiseWith(yield* Effect.context<never>())
  for (const { auth: hook } of yield* Plugin.use.list()) {
    const record = hook && draft.known.get(hook.provider)
    if (!hook?.loader || !record || isDisabled(config, hook.provider) || !credentialOf(credentials, hook.provider))
      continue
    const { loader, provider } = hook
    const found = yield* attempt("the login", instance, provider, async () => ({
      options: await loader(() => run(auth.get(provider)), toPublicInfo(record)),
    }))
    if (found) mergeOptions(draft, provider, found.options)
  }
})

/** Gives what the applied ones hand to the registry. */
const useLoaders = Effect.fnUntraced(function* (
  draft: RegistryDraft,
  surroundings: Surroundings,
  instance: InstanceContext,
) {
  const modelLoaders: Map<string, NonNullable<Loaded["getModel"]>> = new Map()
  const varsLoaders: Map<string, NonNullable<Loaded["vars"]>> = new Map()
  const discoveries: Map<string, NonNullable<Loaded["discoverModels"]>> = new Map()
  for (const [id, load] of customLoaders) {
    const record = draft.known.get(id)
    if (!record || isDisabled(surroundings.config, id)) continue
    const loaded = yield* attempt("the preparation", instance, id, async () => load(record, surroundings))
    if (loaded?.models) setModels(draft, id, loaded.models)
    if (!loaded || !(loaded.autoload || draft.available.has(id))) continue
    if (loaded.getModel) modelLoaders.set(id, loaded.getModel)
    if (loaded.vars) varsLoaders.set(id, loaded.vars)
    if (loaded.discoverModels) discoveries.set(id, loaded.discoverModels)
    mergeOptions(draft, id, loaded.options)
  }
  return { modelLoaders, varsLoaders, discoveries }
})

type Loaded = Awaited<ReturnType<Loader>>

const preferConfigured = (draft: RegistryDraft, { provider = {} }: Config.MergedConfig) => {
  for (const [id, { name, env, options }] of Object.entries(provider))
    merge(draft, id, { source: "config", ...(name && { name }), ...(env && { env }), ...(options && { options }) })
}

const discover = Effect.fnUntraced(function* (
  draft: RegistryDraft,
  discoveries: ReadonlyMap<string, NonNullable<Loaded["discoverModels"]>>,
  { config }: Surroundings,
  instance: InstanceContext,
) {
  for (const [id, discoverModels] of discoveries) {
    if (!draft.available.has(id) || !isProviderAllowed(config, id)) continue
    const found = yield* attempt("the search for models", instance, id, discoverModels)
    const present = draft.available.get(id)
    if (found && present) setModels(draft, id, { ...found, ...present.models })
  }
})

const offered = ({ available }: RegistryDraft, { config }: Surroundings, enableExperimentalModels: boolean) =>
  new Map(
    [...available]
      .filter(([id]) => isProviderAllowed(config, id))
      .map(([id, provider]) => {
        const models = offeredModels(provider, { configured: config.provider?.[id], enableExperimentalModels })
        return [id, { ...provider, models }] as const
      })
      .filter(([, { models }]) => Object.keys(models).length > 0),
  )

/** Without a catalogue, what the user has configured works all the same. */
const readCatalogue = Effect.catchCause(Catalux.use.get(), (cause) =>
  Cause.hasInterruptsOnly(cause)
    ? Effect.interrupt
    : Effect.as(
        Effect.logError("the model catalogue can't be loaded", { error: errorFormat(Cause.squash(cause)) }),
        {} as CataluxDocument,
      ),
)

export const buildRegistry = Effect.fn("Provider.state")(function* (instance: InstanceContext, install: Install) {
  const config = yield* Config.use.get()
  const document = yield* readCatalogue
  const { enableExperimentalModels } = yield* RuntimeFlags.Service
  const surroundings: Surroundings = {
    credentials: yield* Auth.use.all(),
    config,
    env: yield* Env.use.all(),
    directory: instance.directory,
    install,
  }
  const catalog = catalogOf(document)
  const draft = draftOf(new Map([...catalog].map(([id, provider]) => [id, withCompleteModels(provider)])))

  const brought = yield* askPluginsForModels(draft, surroundings, instance)
  addConfigured(draft, config, document)
  useEnvironment(draft, surroundings)
  useCredentials(draft, surroundings)
  yield* useLogins(draft, surroundings, instance)
  const { discoveries, ...loaders } = yield* useLoaders(draft, surroundings, instance)
  preferConfigured(draft, config)
  yield* discover(draft, discoveries, surroundings, instance)

  const state: RegistryState = {
    providers: offered(draft, surroundings, enableExperimentalModels),
    catalog,
    ...loaders,
    packages: { install, trusted: new Set([...configuredPackages(config), ...brought]) },
    sdk: new Map(),
    models: new Map(),
  }
  return state
})
