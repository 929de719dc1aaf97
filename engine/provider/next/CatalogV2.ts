/**
 * The providers and models of a location, as its plugins lay them down: `available` tells which of them would answer now,
 * `default` and `small` choose one. A model comes with all that a request to it needs, except for its key.
 */
import { Clock, Context, Effect, Layer } from "effect"
import * as Policy from "../../config/Policy.ts"
import * as Event from "../../foundation/event/Event.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as Location from "../../foundation/event/Location.ts"
import { makeLocationNode } from "../../foundation/service/Node.ts"
import * as State from "../../foundation/State.ts"
import * as ModelV2 from "../ModelV2.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import { type CatalogDraft, type Content, draftOf, emptyContent } from "./catalog/catalogDraft.ts"
import { chooseDefaultModel, chooseSmallModel } from "./catalog/chooseModel.ts"
import { integrationOf, isAvailable } from "./catalog/isAvailable.ts"
import { withProvider } from "./catalog/withProvider.ts"
import * as Integration from "./Integration.ts"

export type { CatalogDraft } from "./catalog/catalogDraft.ts"

export const Updated = Event.define({ type: "catalog.updated", schema: {} })
export const Definitions = Event.inventory(Updated)

export const PolicyActions = { use: "provider.use" } as const

export interface Interface extends Pick<State.State<Content, CatalogDraft>, "transform" | "reload"> {
  readonly provider: {
    readonly get: (id: ProviderV2.ID) => Effect.Effect<ProviderV2.Info | undefined>
    readonly all: () => Effect.Effect<ReadonlyArray<ProviderV2.Info>>
    readonly available: () => Effect.Effect<ReadonlyArray<ProviderV2.Info>>
  }
  /** The newest models come first. */
  readonly model: {
    readonly get: (providerID: ProviderV2.ID, modelID: ModelV2.ID) => Effect.Effect<ModelV2.Info | undefined>
    readonly all: () => Effect.Effect<ReadonlyArray<ModelV2.Info>>
    readonly available: () => Effect.Effect<ReadonlyArray<ModelV2.Info>>
    readonly default: () => Effect.Effect<ModelV2.Info | undefined>
    /** Whether the provider is available isn't asked. */
    readonly small: (providerID: ProviderV2.ID) => Effect.Effect<ModelV2.Info | undefined>
  }
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/v2/Catalog") {}

/** What a resource there is called tells nothing of the model behind it. */
const withNamesOfTheirOwn = ["azure", "azure-cognitive-services"]

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const integrations = yield* Integration.Service
    const policy = yield* Policy.Service
    const events = yield* EventV2.Service
    const here = Effect.provideService(Location.Service, yield* Location.Service)

    const removeDenied = Effect.fn("CatalogV2.finalize")(function* (draft: CatalogDraft) {
      if (!policy.hasStatements()) return
      for (const { provider } of draft.provider.list()) {
        const verdict = yield* policy.evaluate(PolicyActions.use, provider.id, "allow")
        if (verdict === "deny") draft.provider.remove(provider.id)
      }
    })

    const state = State.create({
      initial: emptyContent,
      draft: draftOf,
      finalize: removeDenied,
      announce: here(events.publish(Updated, {})),
    })

    const providers = () => [...state.get().providers.values()]
    const modelsOf = ({ provider, models }: ReturnType<typeof providers>[number]) =>
      [...models.values()].map((model) => withProvider(provider, model))

    const find = (providerID: ProviderV2.ID, modelID: ModelV2.ID) => {
      const record = state.get().providers.get(providerID)
      const model = record?.models.get(modelID)
      return record && model && withProvider(record.provider, model)
    }

    const newestFirst = (records: ReturnType<typeof providers>) =>
      records.flatMap(modelsOf).toSorted((one, other) => other.time.released - one.time.released)

    /** Keys come and go without a rebuild. */
    const available = Effect.gen(function* () {
      const registered = new Map<string, Integration.Info>((yield* integrations.list()).map((info) => [info.id, info]))
      return providers().filter(({ provider }) => isAvailable(provider, registered.get(integrationOf(provider))))
    })

    const availableModels = Effect.map(available, (records) => newestFirst(records).filter(({ enabled }) => enabled))

    return Service.of({
      transform: state.transform,
      reload: state.reload,
      provider: {
        get: Effect.fn("CatalogV2.provider.get")((id) => Effect.sync(() => state.get().providers.get(id)?.provider)),
        all: Effect.fn("CatalogV2.provider.all")(() => Effect.sync(() => providers().map(({ provider }) => provider))),
        available: Effect.fn("CatalogV2.provider.available")(() =>
          Effect.map(available, (records) => records.map(({ provider }) => provider)),
        ),
      },
      model: {
        get: Effect.fn("CatalogV2.model.get")((providerID, modelID) => Effect.sync(() => find(providerID, modelID))),
        all: Effect.fn("CatalogV2.model.all")(() => Effect.sync(() => newestFirst(providers()))),
        available: Effect.fn("CatalogV2.model.available")(() => availableModels),
        default: Effect.fn("CatalogV2.model.default")(function* () {
          const models = yield* availableModels
          const named = state.get().defaultModel
          const wanted = models.find(({ id, providerID }) => id === named?.modelID && providerID === named.providerID)
          return wanted ?? chooseDefaultModel(models)
        }),
        small: Effect.fn("CatalogV2.model.small")(function* (providerID) {
          const record = state.get().providers.get(providerID)
          if (!record || withNamesOfTheirOwn.includes(providerID)) return undefined
          const models = modelsOf(record)
          const hosted = models.find(({ id, enabled, status }) => id === "gpt-5-nano" && enabled && status === "active")
          if (providerID === ProviderV2.ID.tessaret && hosted) return hosted
          return chooseSmallModel(record.provider, models, yield* Clock.currentTimeMillis)
        }),
      },
    })
  }),
)

export const node = makeLocationNode({
  service: Service,
  layer,
  deps: [Integration.node, Policy.node, EventV2.node, Location.node],
})
