/** The providers and models of a location while plugins fill and change them. */
import { Schema, type Types } from "effect"
import * as ModelV2 from "../../ModelV2.ts"
import * as ProviderV2 from "../../ProviderV2.ts"
import { requireWhole } from "../../../foundation/requireWhole.ts"

/**
 * The schema types are readonly at every depth. These let a `change` callback assign to nested
 * fields of the very object that readers get as `ProviderV2.Info`.
 */
export type MutableProvider = Types.DeepMutable<ProviderV2.Info>
export type MutableModel = Types.DeepMutable<ModelV2.Info>

/**
 * The readonly view of a `MutableRecord`. `list` and `get` hand out the stored record and no copy,
 * so a later `update` shows in a record somebody already holds.
 */
export interface ProviderRecord {
  readonly provider: ProviderV2.Info
  readonly models: ReadonlyMap<ModelV2.ID, ModelV2.Info>
}

export interface ModelName {
  readonly providerID: ProviderV2.ID
  readonly modelID: ModelV2.ID
}

interface MutableRecord {
  readonly provider: MutableProvider
  readonly models: Map<ModelV2.ID, MutableModel>
}

export interface Content {
  readonly providers: Map<ProviderV2.ID, MutableRecord>
  /**
   * Two ids and no reference: neither `default.set` nor the removals compare them with
   * `providers`, so they may name a model that isn't there.
   */
  defaultModel: ModelName | undefined
}

/**
 * A function, since the map is changed in place: two contents must not share one.
 */
export const emptyContent = (): Content => ({ providers: new Map(), defaultModel: undefined })

/** A change of a model returns this when its outcome was looked at before: for thousands of them, that takes the longest. */
export const knownToBeWhole = Symbol("known to be whole")

export interface CatalogDraft {
  readonly provider: {
    readonly list: () => ReadonlyArray<ProviderRecord>
    readonly get: (id: ProviderV2.ID) => ProviderRecord | undefined
    /** Begins with an empty provider where there is none. So does `model.update`. */
    readonly update: (id: ProviderV2.ID, change: (provider: MutableProvider) => void) => void
    readonly remove: (id: ProviderV2.ID) => void
  }
  readonly model: {
    readonly get: (providerID: ProviderV2.ID, modelID: ModelV2.ID) => ModelV2.Info | undefined
    readonly update: (providerID: ProviderV2.ID, modelID: ModelV2.ID, change: (model: MutableModel) => unknown) => void
    readonly remove: (providerID: ProviderV2.ID, modelID: ModelV2.ID) => void
    readonly default: {
      readonly get: () => ModelName | undefined
      readonly set: (providerID: ProviderV2.ID, modelID: ModelV2.ID) => void
    }
  }
}

const isProvider = Schema.is(ProviderV2.Info)
const isModel = Schema.is(ModelV2.Info)

/** Configurations write the address among the other settings. */
const placeAddress = ({ api, request }: Pick<MutableProvider | MutableModel, "api" | "request">) => {
  // Anything but a string stays where it is. With a body of { baseURL: "a", x: 1 }, `api.url`
  // becomes "a" and the body { x: 1 }.
  const { baseURL } = request.body
  if (typeof baseURL !== "string") return
  api.url = baseURL
  delete request.body["baseURL"]
}

export const draftOf = (content: Content): CatalogDraft => {
  const { providers } = content
  const recordOf = (id: ProviderV2.ID): MutableRecord => {
    // Storing a record under its old key again keeps its place in the map, so an update doesn't
    // change the order of `list`.
    const record = providers.get(id) ?? { provider: ProviderV2.Info.empty(id) as MutableProvider, models: new Map() }
    providers.set(id, record)
    return record
  }
  return {
    provider: {
      list: () => [...providers.values()],
      get: (id) => providers.get(id),
      update: (id, change) => {
        const { provider } = recordOf(id)
        // Works on the stored object itself. The check comes last because it has to see the
        // provider with its address already moved.
        change(provider)
        placeAddress(provider)
        requireWhole(isProvider(provider), `the provider ${id}`)
      },
      remove: (id) => void providers.delete(id),
    },
    model: {
      get: (providerID, modelID) => providers.get(providerID)?.models.get(modelID),
      update: (providerID, modelID, change) => {
        const { models } = recordOf(providerID)
        const model = models.get(modelID) ?? (ModelV2.Info.empty(providerID, modelID) as MutableModel)
        models.set(modelID, model)
        const outcome = change(model)
        // The callback may have overwritten the ids. They must agree with the keys under which the
        // model is stored.
        Object.assign(model, { id: modelID, providerID })
        placeAddress(model)
        // The symbol spares only the schema check: ids and address are set in either case.
        requireWhole(outcome === knownToBeWhole || isModel(model), `the model ${providerID}/${modelID}`)
      },
      // Unlike `update`, this creates no record for an unknown provider.
      remove: (providerID, modelID) => void providers.get(providerID)?.models.delete(modelID),
      default: {
        // Read from `content` at each call, because `set` replaces the whole value.
        get: () => content.defaultModel,
        set: (providerID, modelID) => {
          content.defaultModel = { providerID, modelID }
        },
      },
    },
  }
}
