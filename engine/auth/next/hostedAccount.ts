/** Ties the hosted service to the models: an account brings those of its organisation, and without one, some cost nothing. */
import { Effect, Stream } from "effect"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import type { CatalogDraft } from "../../provider/next/catalog/catalogDraft.ts"
import * as Integration from "../../provider/next/Integration.ts"
import type { ProviderHost, ProviderPlugin } from "../../provider/next/plugins/ProviderPlugin.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import type { LoginSettings } from "../LoginSettings.ts"
import { hostedLogin, integrationID, serverOf } from "./hostedLogin.ts"
import { addProviders, fetchProviders, type Providers } from "./organisationProviders.ts"

const gateway = ProviderV2.ID.make("tessaret")

/** Whoever has no key may use what costs nothing. */
const openToEverybody = ({ provider, model }: CatalogDraft): void => {
  const found = provider.get(gateway)
  if (!found || process.env["TESSARET_API_KEY"] || found.provider.request.body["apiKey"]) return
  provider.update(gateway, ({ request }) => {
    request.body["apiKey"] = "public"
  })
  for (const { id, cost } of found.models.values())
    if (cost.some(({ input }) => input > 0))
      model.update(gateway, id, (draft) => {
        draft.enabled = false
      })
}

export const hostedAccount = (settings: LoginSettings["hosted"]): ProviderPlugin["effect"] =>
  Effect.fnUntraced(function* ({ integration, catalog, events }: ProviderHost) {
    const { active, resolve } = integration.connection
    /** Another one with each connection, so that an answer for the last one can't count for the next. */
    let known: { providers?: Providers } = {}

    const load = Effect.gen(function* () {
      const connection = yield* active(integrationID)
      const credential = connection && (yield* resolve(connection))
      const server = credential && serverOf(credential, settings)
      return server ? yield* fetchProviders(server, credential) : {}
    }).pipe(
      // All other models wait for these.
      Effect.timeout("4 seconds"),
      Effect.catch((error) =>
        Effect.as(Effect.logWarning("failed to load Tessaret provider config", { error: errorMessage(error) }), {}),
      ),
    )

    yield* integration.transform(({ update, method }) => {
      update(integrationID, (ref) => {
        ref.name = "Tessaret"
      })
      if (settings.server) method.update(hostedLogin(settings))
      method.update({ integrationID, method: { type: "key", label: "API key (service account)" } })
    })
    yield* catalog.transform(
      Effect.fnUntraced(function* (draft) {
        const current = known
        addProviders(draft, (current.providers ??= yield* load))
        if (!(yield* active(integrationID))) openToEverybody(draft)
      }),
    )
    yield* events.subscribe(Integration.Event.ConnectionUpdated).pipe(
      Stream.filter(({ data }) => data.integrationID === integrationID),
      Stream.runForEach(() => {
        known = {}
        return catalog.reload()
      }),
      Effect.forkScoped({ startImmediately: true }),
    )
  })
