/**
 * The models that a directory can use: `getModel` finds one by its name, `getLanguage` makes it ready for the model SDK.
 * What is available is worked out on the first use and stays until the directory's instance is disposed.
 */
import { Context, Effect, Layer, Predicate, Schema } from "effect"
import { join } from "node:path"
import * as Config from "../config/Config.ts"
import * as Auth from "../foundation/credential/Auth.ts"
import * as Global from "../foundation/environment/Global.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { errorWithCauses } from "../foundation/error/errorFormat.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import * as Env from "../foundation/instance/Env.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import * as Npm from "../package/Npm.ts"
import * as Plugin from "../plugin/Plugin.ts"
import * as Catalux from "./catalog/Catalux.ts"
import type { Language } from "./client/Client.ts"
import { installer } from "./client/installer.ts"
import { resolveSDK } from "./client/resolveSDK.ts"
import * as ModelV2 from "./ModelV2.ts"
import { own } from "./own.ts"
import * as ProviderV1 from "./ProviderV1.ts"
import * as ProviderV2 from "./ProviderV2.ts"
import { refineRejection } from "./refineRejection.ts"
import { buildRegistry } from "./registry/buildRegistry.ts"
import { sort } from "./registry/modelOrder.ts"
import { toPublicInfo } from "./registry/publicInfo.ts"
import type { RegistryState } from "./registry/RegistryState.ts"
import { chooseSmallModel } from "./registry/smallModel.ts"
import { modelSuggestions, similar } from "./registry/suggestions.ts"
import { InitError, ModelNotFoundError, NoModelsError, NoProvidersError } from "./registryErrors.ts"

export { Info, Model } from "./ProviderV1.ts"
export type { Language } from "./client/Client.ts"
export { InitError, ModelNotFoundError, NoModelsError, NoProvidersError }
export { fromCataluxProvider } from "./catalog/fromCatalux.ts"
export { defaultModelIDs } from "./registry/modelOrder.ts"
export { ConfigProvidersResult, ListResult, listConfigured, listProviders } from "./registry/providerLists.ts"
export { sort, toPublicInfo }

export const parseModel = ModelV2.parse

export interface ModelReference extends ReturnType<typeof parseModel> {}

export interface Interface {
  /** The providers that the directory can use, by id, in the order in which they became available. */
  readonly list: () => Effect.Effect<Readonly<Record<string, ProviderV1.Info>>>
  readonly getProvider: (providerID: string) => Effect.Effect<ProviderV1.Info | undefined>
  readonly getModel: (providerID: string, modelID: string) => Effect.Effect<ProviderV1.Model, ModelNotFoundError>
  /** What the model SDK calls. A client that can't be made is a defect. */
  readonly getLanguage: (model: ProviderV1.Model) => Effect.Effect<Language, ModelNotFoundError>
  /** The first model of the provider whose id holds the first of these texts that any does. */
  readonly closest: (providerID: string, query: ReadonlyArray<string>) => Effect.Effect<ModelReference | undefined>
  /** Nothing means that the session's own model does small tasks too. */
  readonly getSmallModel: (providerID: string) => Effect.Effect<ProviderV1.Model | undefined>
  /** The configured model isn't looked up: `getModel` tells whether it is there. */
  readonly defaultModel: () => Effect.Effect<ModelReference, NoProvidersError | NoModelsError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Provider") {}

const suggest = (state: RegistryState, { providerID, modelID }: ModelReference, withExperimental: boolean) => {
  const provider = state.providers.get(providerID)
  const published = state.catalog.get(providerID)
  if (!provider && !published)
    return similar(providerID, [...new Set([...state.catalog.keys(), ...state.providers.keys()])])
  const available = modelSuggestions(provider, modelID, withExperimental)
  return available.length > 0 ? available : modelSuggestions(published, modelID, withExperimental)
}

const isMissingModel = (error: unknown) => Predicate.isError(error) && error.name === "AI_NoSuchModelError"

const makeLanguage = async (model: ProviderV1.Model, state: RegistryState, environment: Env.Variables) => {
  const client = await resolveSDK(model, state, environment)
  const getModel = state.modelLoaders.get(model.providerID)
  const options = { ...state.providers.get(model.providerID)?.options, ...model.options }
  return getModel ? getModel(client, model.api.id, options, model) : client.languageModel(model.api.id)
}

/** To the user, the error only names the provider. */
const logReason = (defect: unknown) =>
  InitError.isInstance(defect)
    ? Effect.logError("the client of a provider can't be made", {
        provider: defect.providerID,
        error: errorWithCauses(defect.cause),
      })
    : Effect.void

const Recent = Schema.Struct({ recent: Schema.Array(Schema.Unknown) })
const RecentModel = Schema.Struct({ providerID: ProviderV2.ID, modelID: ModelV2.ID })

/** What the user chose last, newest first. Another program writes the file. */
const recentModels = Effect.fnUntraced(
  function* (file: string) {
    const fs = yield* FSUtil.Service
    const { recent } = yield* Effect.flatMap(fs.readJson(file), Schema.decodeUnknownEffect(Recent))
    return recent.filter(Schema.is(RecentModel))
  },
  Effect.orElseSucceed((): ReadonlyArray<ModelReference> => []),
)

const isAvailable = ({ providers }: RegistryState, { providerID, modelID }: ModelReference) =>
  own(providers.get(providerID)?.models, modelID) !== undefined

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const config = yield* Config.Service
    const env = yield* Env.Service
    const plugins = yield* Plugin.Service
    const fs = yield* FSUtil.Service
    const { enableExperimentalModels } = yield* RuntimeFlags.Service
    const recentFile = join((yield* Global.Service).state, "model.json")
    const install = yield* installer
    const state = yield* InstanceState.make((instance) => buildRegistry(instance, install))

    const getProvider = Effect.fn("Provider.getProvider")((providerID: string) =>
      InstanceState.use(state, ({ providers }) => providers.get(providerID)),
    )

    const getModel = Effect.fn("Provider.getModel")(function* (providerID: string, modelID: string) {
      const registry = yield* InstanceState.get(state)
      const model = own(registry.providers.get(providerID)?.models, modelID)
      if (model) return model
      const wanted = { providerID: ProviderV2.ID.make(providerID), modelID: ModelV2.ID.make(modelID) }
      const suggestions = suggest(registry, wanted, enableExperimentalModels)
      return yield* new ModelNotFoundError({ ...wanted, suggestions })
    })

    const getLanguage = Effect.fn("Provider.getLanguage")(function* (model: ProviderV1.Model) {
      const registry = yield* InstanceState.get(state)
      const environment = yield* env.all()
      const { providerID, id: modelID } = model
      const key = `${providerID}/${modelID}`
      const known = registry.models.get(key)
      if (known) return known
      const language = yield* refineRejection(
        () => makeLanguage(model, registry, environment),
        (cause) => (isMissingModel(cause) ? new ModelNotFoundError({ providerID, modelID, cause }) : undefined),
      ).pipe(Effect.tapDefect(logReason))
      registry.models.set(key, language)
      return language
    })

    /** A plugin's own choice needn't be in the registry. */
    const askPlugins = Effect.fnUntraced(function* (provider: ProviderV1.Info) {
      const output: { model: unknown } = { model: undefined }
      yield* plugins.trigger("experimental.provider.small_model", { provider: toPublicInfo(provider) }, output)
      return output.model ? { ...(output.model as ProviderV1.Model) } : undefined
    })

    const getSmallModel = Effect.fn("Provider.getSmallModel")(function* (providerID: string) {
      const { small_model } = yield* config.get()
      if (small_model) {
        const wanted = parseModel(small_model)
        return yield* Effect.orElseSucceed(getModel(wanted.providerID, wanted.modelID), () => undefined)
      }
      const provider = yield* getProvider(providerID)
      if (!provider) return undefined
      const chosen = yield* askPlugins(provider)
      if (chosen) return chosen
      // What a resource at Azure is called tells nothing of the model behind it.
      const isAzure = providerID === "azure" || providerID === "azure-cognitive-services"
      return isAzure ? undefined : chooseSmallModel(provider)
    })

    const defaultModel = Effect.fn("Provider.defaultModel")(function* () {
      const { model, provider: configured = {} } = yield* config.get()
      if (model) return parseModel(model)
      const registry = yield* InstanceState.get(state)
      const recent = yield* Effect.provideService(recentModels(recentFile), FSUtil.Service, fs)
      const last = recent.find((reference) => isAvailable(registry, reference))
      if (last) return last
      const wanted = Object.keys(configured)
      const provider = [...registry.providers.values()].find(({ id }) => wanted.length === 0 || wanted.includes(id))
      if (!provider) return yield* new NoProvidersError()
      const [first] = sort(Object.values(provider.models))
      if (!first) return yield* new NoModelsError({ providerID: provider.id })
      return { providerID: provider.id, modelID: first.id }
    })

    return Service.of({
      list: Effect.fn("Provider.list")(() =>
        InstanceState.use(state, ({ providers }) => Object.fromEntries(providers)),
      ),
      getProvider,
      getModel,
      getLanguage,
      closest: Effect.fn("Provider.closest")(function* (providerID, query) {
        const provider = yield* getProvider(providerID)
        const ids = Object.values(provider?.models ?? {}).map(({ id }) => id)
        const modelID = query.map((text) => ids.find((id) => id.includes(text))).find((id) => id !== undefined)
        return provider && modelID && { providerID: provider.id, modelID }
      }),
      getSmallModel,
      defaultModel,
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    FSUtil.node,
    Global.node,
    Config.node,
    Auth.node,
    Env.node,
    Plugin.node,
    Npm.node,
    Catalux.node,
    RuntimeFlags.node,
  ],
})

export const use = serviceUse(Service)
