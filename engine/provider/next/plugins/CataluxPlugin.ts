/**
 * Lays down the public catalogue: whatever other plugins say of its providers and models comes on top. Both registries follow
 * when a newer catalogue arrives.
 */
import { Effect, Schema, Stream } from "effect"
import * as Catalux from "../../catalog/Catalux.ts"
import { IntegrationID } from "../../integrationIDs.ts"
import * as ModelV2 from "../../ModelV2.ts"
import { orElseLog } from "../../orElseLog.ts"
import * as ProviderV2 from "../../ProviderV2.ts"
import { type CatalogDraft, draftOf, emptyContent, knownToBeWhole } from "../catalog/catalogDraft.ts"
import type { IntegrationDraft } from "../integration/integrationDraft.ts"
import { applyModel, cost, type Entry, mergeCost, type Mode, modeName } from "./cataluxModel.ts"
import { define } from "./ProviderPlugin.ts"

const layDownModel = ({ model }: CatalogDraft, entry: Entry, outcome?: typeof knownToBeWhole): void => {
  const [provider, published] = entry
  const providerID = ProviderV2.ID.make(provider.id)
  const layDown = (id: string, changes?: Mode) =>
    model.update(providerID, ModelV2.ID.make(id), (draft) => {
      applyModel(draft, entry, changes)
      return outcome
    })
  layDown(published.id)
  for (const [mode, settings] of Object.entries(published.experimental?.modes ?? {})) {
    layDown(`${published.id}-${mode}`, {
      name: modeName(published, mode),
      cost: mergeCost(cost(published.cost), settings.cost),
      request: settings.provider ?? {},
    })
  }
}

const layDownProvider = ({ provider }: CatalogDraft, { id, name, npm, api }: Catalux.Provider): void =>
  provider.update(ProviderV2.ID.make(id), (draft) => {
    const address = api !== undefined && { url: api }
    draft.name = name
    draft.api = npm ? { type: "aisdk", package: npm, ...address } : { type: "native", ...address, settings: {} }
  })

/** Some providers want an account or a region too, and name it first. The first variable that is set counts as the key. */
const keysFirst = (names: ReadonlyArray<string>): ReadonlyArray<string> => {
  const holdsKey = (name: string) => Number(/KEY|TOKEN|PAT$/.test(name))
  return names.toSorted((one, other) => holdsKey(other) - holdsKey(one))
}

const declareIntegration = ({ update, method }: IntegrationDraft, { id, name, env = [] }: Catalux.Provider): void => {
  if (env.length === 0) return
  const integrationID = IntegrationID.make(id)
  update(integrationID, (ref) => {
    ref.name = name
  })
  method.update({ integrationID, method: { type: "key" } })
  method.update({ integrationID, method: { type: "env", names: keysFirst(env) } })
}

const { Array, Record, String, Unknown } = Schema

const isEntry = Schema.is(
  Schema.Struct({ id: String, name: String, env: Schema.optional(Array(String)), models: Record(String, Unknown) }),
)
/** Whether nothing is wrong with what would be laid down. */
const canBe = (laidDown: (draft: CatalogDraft) => void): boolean => {
  try {
    laidDown(draftOf(emptyContent()))
    return true
  } catch {
    return false
  }
}

interface Listed {
  readonly provider: Catalux.Provider
  readonly models: ReadonlyArray<Catalux.Model>
}

const checked = new WeakMap<Catalux.CataluxDocument, ReadonlyArray<Listed>>()

/** What can be used of a document from outside: clients can't read a list in which one record is broken. */
const listedIn = (document: Catalux.CataluxDocument): ReadonlyArray<Listed> => {
  const present = checked.get(document)
  if (present) return present
  const listed = Object.values(document)
    .filter((entry) => isEntry(entry) && canBe((draft) => layDownProvider(draft, entry)))
    .map((provider) => {
      const isWhole = (model: Catalux.Model) => canBe((draft) => layDownModel(draft, [provider, model]))
      return { provider, models: Object.values(provider.models).filter(isWhole) }
    })
  checked.set(document, listed)
  return listed
}

export const CataluxPlugin = define<Catalux.Service>({
  id: "catalux",
  effect: Effect.fnUntraced(function* ({ integration, catalog, events }) {
    const catalux = yield* Catalux.Service
    let last: Catalux.CataluxDocument = {}
    const read = Effect.suspend(() => orElseLog("the model catalogue can't be loaded", {}, last)(catalux.get())).pipe(
      Effect.map((document) => {
        last = document
        return listedIn(document)
      }),
    )
    yield* events.subscribe(Catalux.Refreshed).pipe(
      Stream.runForEach(() => Effect.andThen(integration.reload(), catalog.reload())),
      Effect.forkScoped({ startImmediately: true }),
    )
    yield* integration.transform((draft) =>
      Effect.map(read, (listed) => listed.forEach(({ provider }) => declareIntegration(draft, provider))),
    )
    yield* catalog.transform((draft) =>
      Effect.map(read, (listed) => {
        for (const { provider, models } of listed) {
          layDownProvider(draft, provider)
          for (const model of models) layDownModel(draft, [provider, model], knownToBeWhole)
        }
      }),
    )
  }),
})
