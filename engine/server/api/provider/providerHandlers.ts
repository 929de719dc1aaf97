import { Effect, Schema } from "effect"
import * as HttpApiBuilder from "effect/http-api/HttpApiBuilder"
import * as ProviderAuth from "../../../auth/ProviderAuth.ts"
import * as Config from "../../../config/Config.ts"
import * as Catalux from "../../../provider/catalog/Catalux.ts"
import * as Provider from "../../../provider/Provider.ts"
import { listProviders } from "../../../provider/registry/providerLists.ts"
import { ProviderAuthApiError } from "../../answer/apiErrors.ts"
import { InstanceApi } from "../InstanceApi.ts"

const badRequest = (message?: string) =>
  new ProviderAuthApiError({ name: "BadRequest", data: message === undefined ? {} : { message } })

type Failure = Effect.Error<ReturnType<ProviderAuth.Interface["authorize" | "callback"]>>

const mapProviderAuthError = (failure: Failure): ProviderAuthApiError => {
  switch (failure._tag) {
    case "ProviderAuthOauthMissing":
    case "ProviderAuthOauthCodeMissing":
      return new ProviderAuthApiError({ name: failure._tag, data: { providerID: failure.providerID } })
    case "ProviderAuthOauthCallbackFailed":
      return new ProviderAuthApiError({ name: failure._tag, data: {} })
    case "ProviderAuthValidationFailed":
      return new ProviderAuthApiError({
        name: failure._tag,
        data: { field: failure.field, message: failure.message },
      })
    case "LoginError":
      return badRequest(failure.message)
    case "AuthError":
      return badRequest()
  }
}

const decodeInput = Schema.decodeEffect(Schema.fromJsonString(ProviderAuth.AuthorizeInput))

export const providerHandlers = HttpApiBuilder.group(
  InstanceApi,
  "provider",
  Effect.fnUntraced(function* (handlers) {
    const catalogue = yield* Catalux.Service
    const config = yield* Config.Service
    const logins = yield* ProviderAuth.Service
    const providers = yield* Provider.Service

    return handlers
      .handle(
        "list",
        Effect.fn("ProviderHttpApi.list")(function* () {
          const [document, merged] = [yield* catalogue.get(), yield* config.get()]
          return listProviders(yield* providers.list(), { document, config: merged })
        }),
      )
      .handle(
        "auth",
        Effect.fn("ProviderHttpApi.auth")(() => logins.methods()),
      )
      .handleRaw(
        "authorize",
        Effect.fn("ProviderHttpApi.authorizeRaw")(function* ({ params, request }) {
          const text = yield* Effect.orDie(request.text)
          const input = yield* Effect.mapError(decodeInput(text), () => badRequest())
          const begun = logins.authorize({ ...input, providerID: params.providerID })
          return (yield* Effect.mapError(begun, mapProviderAuthError)) ?? null
        }),
      )
      .handle(
        "callback",
        Effect.fn("ProviderHttpApi.callback")(({ params, payload }) =>
          logins
            .callback({ ...payload, providerID: params.providerID })
            .pipe(Effect.mapError(mapProviderAuthError), Effect.as(true)),
        ),
      )
  }),
)
