/** What makes a provider work, as data: most of them need no more than their client package. */
import { Effect } from "effect"
import { conceal } from "../../../foundation/log/secrets.ts"
import type { Client, ClientOptions, Language } from "../../client/Client.ts"
import type { Packages } from "../../client/loadPackage.ts"
import { makerOf } from "../../client/makerOf.ts"
import { IntegrationID } from "../../integrationIDs.ts"
import * as ModelV2 from "../../ModelV2.ts"
import type * as ProviderV2 from "../../ProviderV2.ts"
import type { CatalogDraft, MutableProvider } from "../catalog/catalogDraft.ts"
import type { LanguageCall, ProviderHost, ProviderPlugin, SDKCall } from "./ProviderPlugin.ts"

type ThroughSDK<P extends ProviderV2.Info | MutableProvider> = P & {
  readonly api: Extract<P["api"], { type: "aisdk" }>
}

export type CalledProvider = ThroughSDK<MutableProvider>

export interface Adaptation {
  readonly id: string
  /** Those providers of the catalogue that `change` and `withoutModels` are about. */
  readonly concerns?: (provider: ThroughSDK<ProviderV2.Info>) => boolean
  /** Leaves out those for which no integration is registered. */
  readonly onlyConnectable?: boolean
  readonly change?: (provider: CalledProvider) => void
  /** They answer, but are of no use to an agent. */
  readonly withoutModels?: ReadonlyArray<string>
  /** Makes the client of a model's package. Nothing leaves that to others, and keeps what they have made. */
  readonly client?: (call: SDKCall, packages: Packages) => Promise<Client | undefined> | undefined
  readonly language?: (call: LanguageCall, packages: Packages) => Promise<Language> | Language | undefined
}

const isThroughSDK = <P extends ProviderV2.Info | MutableProvider>(provider: P): provider is ThroughSDK<P> =>
  provider.api.type === "aisdk"

const changeProviders = Effect.fnUntraced(function* (
  draft: CatalogDraft,
  { concerns, change, withoutModels = [], onlyConnectable = false }: Adaptation,
  integration: ProviderHost["integration"],
) {
  for (const { provider, models } of draft.provider.list()) {
    if (!isThroughSDK(provider) || !concerns?.(provider)) continue
    if (onlyConnectable && !(yield* integration.get(IntegrationID.make(provider.id)))) continue
    if (change) draft.provider.update(provider.id, (draft) => (isThroughSDK(draft) ? change(draft) : undefined))
    for (const id of withoutModels.map((name) => ModelV2.ID.make(name))) {
      if (!models.has(id)) continue
      draft.model.update(provider.id, id, (model) => {
        model.enabled = false
      })
    }
  }
})

/** Nothing is loaded before a model needs it. */
export const pluginOf = (adaptation: Adaptation, packages: Packages): ProviderPlugin => ({
  id: adaptation.id,
  effect: Effect.fnUntraced(function* ({ catalog, integration, aisdk }) {
    const { change, withoutModels, client, language } = adaptation
    if (change || withoutModels) yield* catalog.transform((draft) => changeProviders(draft, adaptation, integration))
    if (client)
      yield* aisdk.sdk((call) =>
        Effect.promise(async () => {
          const sdk = await client(call, packages)
          if (sdk) call.sdk = sdk
        }),
      )
    if (language)
      yield* aisdk.language((call) =>
        Effect.promise(async () => {
          const model = await language(call, packages)
          if (model) call.language = model
        }),
      )
  }),
})

export const calledThrough =
  (name: string) =>
  ({ api }: ThroughSDK<ProviderV2.Info>): boolean =>
    api.package === name

export const makeClient = async (name: string, options: ClientOptions, packages: Packages): Promise<Client> => {
  const { apiKey } = options
  if (typeof apiKey === "string") conceal(apiKey)
  return (await makerOf(name, packages))(options)
}

/** The row of a provider that has a client package of its own. */
export const through = (id: string, name: string, others: Omit<Adaptation, "id"> = {}): Adaptation => ({
  id,
  concerns: calledThrough(name),
  client: (call, packages) => (call.package === name ? makeClient(name, call.options, packages) : undefined),
  ...others,
})

type Headers = Readonly<Record<string, string>>

export const setHeaders =
  (headers: Headers) =>
  ({ request }: CalledProvider): void =>
    void Object.assign(request.headers, headers)

/** What the catalogue or the user has set stays. */
export const addHeaders =
  (headers: Headers) =>
  ({ request }: CalledProvider): void => {
    request.headers = { ...headers, ...request.headers }
  }

/** For the models of one provider, whatever client they have. */
export const modelsOf =
  (id: string, choose: NonNullable<Adaptation["language"]>): NonNullable<Adaptation["language"]> =>
  (call, packages) =>
    call.model.providerID === id ? choose(call, packages) : undefined
