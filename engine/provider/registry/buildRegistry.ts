/**
 * Finds out what a directory can use: the catalogue, the plugins, the configuration, the environment and the stored
 * credentials each have their say, in this order, and the configuration has the last word. What one provider's plugin or
 * loader gets wrong keeps no other provider from working.
 */
import { Effect } from "effect"
import * as Config from "../../config/Config.ts"
import * as Auth from "../../foundation/credential/Auth.ts"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"
import * as Env from "../../foundation/instance/Env.ts"
import type { InstanceContext } from "../../foundation/instance/InstanceRef.ts"
import * as Catalux from "../catalog/Catalux.ts"
import type { CataluxDocument } from "../catalog/CataluxDocument.ts"
import { catalogOf } from "../catalog/fromCatalux.ts"
import type { Install } from "../client/loadPackage.ts"
import { firstOf, type Surroundings } from "../loader/Loader.ts"
import { deepCopy } from "../deepMerge.ts"
import { own } from "../own.ts"
import { askForLogins, askForModels } from "./askPlugins.ts"
import { orElseLog } from "../orElseLog.ts"
import { configuredProvider } from "./configuredProvider.ts"
import { isDisabled, isProviderAllowed } from "./isProviderAllowed.ts"
import { offeredModels } from "./offeredModels.ts"
import { discoverModels, prepareProviders } from "./prepareProviders.ts"
import { withCompleteModels } from "./publicInfo.ts"
import { draftOf, merge, type RegistryDraft } from "./RegistryDraft.ts"
import type { RegistryState } from "./RegistryState.ts"

/**
 * Has to run before the environment and the credentials are looked at: `merge` skips ids that
 * aren't known, and a configured `env` decides which variables count. Nothing becomes available
 * here. `record` may already carry a plugin's models, while `published` is the catalogue's raw
 * entry.
 */
const addConfigured = (draft: RegistryDraft, { provider = {} }: Config.MergedConfig, document: CataluxDocument) => {
  for (const [id, configured] of Object.entries(provider)) {
    const known = { record: draft.known.get(id), published: own(document, id) }
    draft.known.set(id, configuredProvider(id, configured, known))
  }
}

const useEnvironment = (draft: RegistryDraft, { config, env }: Surroundings) => {
  for (const [id, { env: names }] of draft.known) {
    // With `C_ID` and `C_KEY` as names and just `C_KEY` set to `k`, the provider becomes available
    // with the source `env` and no key.
    const value = firstOf(env, ...names)
    // Of several variables, nobody knows which one is the key.
    const key = names.length === 1 ? value : undefined
    // An empty value counts as none. An undefined key is dropped by `merge` and overwrites
    // nothing.
    if (value && !isDisabled(config, id)) merge(draft, id, { source: "env", key })
  }
}

const useCredentials = (draft: RegistryDraft, { config, credentials }: Surroundings) => {
  // Other kinds of credentials wait for a plugin's login. Where a variable gave `k` and `s` is
  // stored, the key becomes `s` and the source `api`.
  for (const [id, credential] of Object.entries(credentials))
    if (credential?.type === "api" && !isDisabled(config, id)) merge(draft, id, { source: "api", key: credential.key })
}

/**
 * Options were merged once when the provider was added, but logins and loaders have put theirs on
 * top since then, so the user's are laid over them again. The patch has no key, which keeps one
 * found earlier. A provider that is merely mentioned becomes available too, even a disabled one,
 * until `offered` filters it out.
 */
const preferConfigured = (draft: RegistryDraft, { provider = {} }: Config.MergedConfig) => {
  for (const [id, { name, env, options }] of Object.entries(provider))
    merge(draft, id, { source: "config", ...(name && { name }), ...(env && { env }), ...(options && { options }) })
}

/** The client packages that the user's configuration names. */
const configuredPackages = ({ provider = {} }: Config.MergedConfig): ReadonlyArray<string> =>
  Object.values(provider)
    .flatMap(({ npm, models = {} }) => [npm, ...Object.values(models).map((model) => model.provider?.npm)])
    .filter((name) => name !== undefined)

const offered = ({ available }: RegistryDraft, { config }: Surroundings, enableExperimentalModels: boolean) =>
  new Map(
    [...available]
      .filter(([id]) => isProviderAllowed(config, id))
      .map(([id, provider]) => {
        // Models are chosen before the copy, so that just what is offered gets copied, and
        // providers left without models go last.
        const models = offeredModels(provider, { configured: own(config.provider, id), enableExperimentalModels })
        // Plugins are handed these records, and could change what all directories share.
        return [id, deepCopy({ ...provider, models })] as const
      })
      .filter(([, { models }]) => Object.keys(models).length > 0),
  )

/** Without a catalogue, what the user has configured works all the same. */
const readCatalogue = Effect.suspend(() => Catalux.use.get()).pipe(
  orElseLog<CataluxDocument>("the model catalogue can't be loaded", {}, {}),
)

const convert = (document: CataluxDocument) => {
  // `catalog` stays as it was converted, for suggestions; `known` is a second map with completed
  // models, from which drafts start.
  const catalog = catalogOf(document)
  return { catalog, known: new Map([...catalog].map(([id, provider]) => [id, withCompleteModels(provider)])) }
}

/**
 * The key is the document object itself, not its content: a newly loaded catalogue is converted
 * again, and the old records can be collected along with their document.
 */
const converted = new WeakMap<CataluxDocument, ReturnType<typeof convert>>()

/** All directories share its records, of which there are thousands. */
const convertOnce = (document: CataluxDocument) => {
  const present = converted.get(document) ?? convert(document)
  converted.set(document, present)
  return present
}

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
  const { catalog, known } = convertOnce(document)
  // The draft copies the map but shares the records in it. Steps that change a provider therefore
  // have to set a new record and leave the old one untouched.
  const draft = draftOf(known)

  // Plugins come before the configuration, so that configured models can build on those that a
  // plugin lists.
  const brought = yield* askForModels(draft, surroundings)
  addConfigured(draft, config, document)
  useEnvironment(draft, surroundings)
  useCredentials(draft, surroundings)
  // After the stored keys: options added to a provider that is available keep its source, and
  // `custom` is for those that the login itself brings in.
  yield* askForLogins(draft, surroundings)
  const { discoveries, ...loaders } = yield* prepareProviders(draft, surroundings)
  preferConfigured(draft, config)
  // Discovery comes after the user's options are in place and before the models are picked and
  // copied below, since later changes to the draft wouldn't reach the state.
  yield* discoverModels(draft, surroundings, discoveries)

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
