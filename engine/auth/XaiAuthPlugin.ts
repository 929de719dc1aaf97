/** People with a SuperGrok subscription log in with a code that they type in on any device. */
import { Effect } from "effect"
import { OAUTH_DUMMY_KEY } from "../foundation/credential/Auth.ts"
import {
  type Answer,
  askProvider,
  expiryOf,
  refused,
  type Tokens,
  tokensIn,
  userAgent,
} from "../foundation/login/askProvider.ts"
import { LoginError } from "../foundation/login/LoginError.ts"
import { pollDeviceCode, type Progress } from "../foundation/login/pollDeviceCode.ts"
import type { ServerPlugin } from "../plugin/PluginHooks.ts"
import { authorizedFetch, isAt } from "./authorizedFetch.ts"
import type { LoginSettings } from "./LoginSettings.ts"
import type { LoginTools, OauthLogin } from "./LoginTools.ts"

const provider = "xai"

/** In milliseconds. */
const margin = 120_000

const loginOf = (tokens: Tokens, refresh = ""): OauthLogin => ({
  type: "oauth",
  access: tokens.access_token,
  refresh: tokens.refresh_token || refresh,
  expires: expiryOf(tokens),
})

const textOf = (value: unknown): string => (typeof value === "string" ? value : "")

const progressOf = (answer: Answer): Effect.Effect<Progress<Tokens>, LoginError> => {
  if (answer.ok) return Effect.map(tokensIn(answer, "xAI token response"), (login) => ({ is: "done", login }))
  const error = textOf(answer.fields["error"])
  const fail = (message: string) => Effect.fail(new LoginError({ message }))
  switch (error) {
    case "authorization_pending":
      return Effect.succeed({ is: "pending" })
    case "slow_down":
      return Effect.succeed({ is: "too fast" })
    case "access_denied":
    case "authorization_denied":
      return fail("xAI device authorization was denied")
    case "expired_token":
      return fail("xAI device code expired - please re-run login")
    default:
      return Effect.fail(
        refused("xAI device token exchange failed", answer, textOf(answer.fields["error_description"]) || error),
      )
  }
}

export const XaiAuthPlugin =
  (
    tools: LoginTools,
    { clientID: client_id, deviceAuthorization, token, scope, api }: LoginSettings["xai"],
  ): ServerPlugin =>
  () => {
    const begin = Effect.fnUntraced(function* () {
      const answer = yield* askProvider(deviceAuthorization, { form: { client_id, scope, referrer: "tessaret" } })
      if (!answer.ok) return yield* refused("xAI device code request failed", answer)
      const { interval, expires_in } = answer.fields
      const [device_code, user_code, page, wholePage] = [
        "device_code",
        "user_code",
        "verification_uri",
        "verification_uri_complete",
      ].map((name) => textOf(answer.fields[name]))
      if (!device_code || !user_code || !page)
        return yield* new LoginError({
          message: "xAI device code response is missing device_code / user_code / verification_uri",
        })
      const grant_type = "urn:ietf:params:oauth:grant-type:device_code"
      const ask = Effect.flatMap(askProvider(token, { form: { grant_type, client_id, device_code } }), progressOf)
      return {
        url: wholePage || page,
        instructions: `Open ${page} on any device and enter code: ${user_code}`,
        finish: pollDeviceCode({ interval, expires_in }, ask, "xAI device authorization timed out").pipe(
          Effect.map((tokens) => ({ ...loginOf(tokens), type: "success" as const })),
        ),
      }
    })

    const renew = Effect.fnUntraced(function* ({ refresh: refresh_token }: OauthLogin) {
      const answer = yield* askProvider(token, { form: { grant_type: "refresh_token", refresh_token, client_id } })
      if (!answer.ok) return yield* refused("xAI token refresh failed", answer)
      return loginOf(yield* tokensIn(answer, "xAI token response"), refresh_token)
    })

    const login = tools.loginWith({ label: "SuperGrok Subscription", begin })
    const isRegistered = client_id && deviceAuthorization && token
    return {
      auth: {
        provider,
        methods: [...(isRegistered ? [login.method] : []), { type: "api", label: "Manually enter API Key" }],
        loader: async (auth) => {
          if ((await auth())?.type !== "oauth") return undefined
          const headers = () => ({ "user-agent": userAgent })
          const isOwn = (url: URL) => isAt(url, api)
          return { apiKey: OAUTH_DUMMY_KEY, fetch: authorizedFetch(tools, { provider, renew, margin, isOwn, headers }) }
        },
      },
      dispose: login.dispose,
    }
  }
