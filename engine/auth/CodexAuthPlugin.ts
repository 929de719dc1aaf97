/** People with a ChatGPT subscription use it for the models of OpenAI, in place of a key. */
import { Effect } from "effect"
import { OAUTH_DUMMY_KEY } from "../foundation/credential/Auth.ts"
import { askProvider, expiryOf, type Tokens, tokensIn } from "../foundation/login/askProvider.ts"
import * as CallbackListener from "../foundation/login/callbackListener.ts"
import { LoginError } from "../foundation/login/LoginError.ts"
import { generatePKCE, generateState } from "../foundation/login/pkce.ts"
import { pollDeviceCode, type Progress } from "../foundation/login/pollDeviceCode.ts"
import type { ServerPlugin } from "../plugin/PluginHooks.ts"
import {
  createWebSocketFetch,
  TITLE_HEADER,
  type WebSocketFetch,
} from "../provider/client/socket/createWebSocketFetch.ts"
import { userAgent } from "../provider/loader/Loader.ts"
import type * as ProviderV1 from "../provider/ProviderV1.ts"
import { accountIdOf } from "./chatgpt/accountIdOf.ts"
import { accountModels } from "./chatgpt/accountModels.ts"
import { authorizedFetch, isAt } from "./authorizedFetch.ts"
import type { LoginSettings } from "./LoginSettings.ts"
import type { LoginTools, OauthLogin } from "./LoginTools.ts"

const provider = "openai"
const port = 1455
const path = "/auth/callback"
const originator = "tessaret"

const loginOf = (tokens: Tokens, { refresh, accountId }: Partial<OauthLogin> = {}): OauthLogin => {
  const account = accountIdOf(tokens) ?? accountId
  return {
    type: "oauth",
    access: tokens.access_token,
    refresh: tokens.refresh_token || refresh || "",
    expires: expiryOf(tokens),
    ...(account !== undefined && { accountId: account }),
  }
}

const isOpenAI = (model: unknown) => (model as ProviderV1.Model).providerID === provider

export const CodexAuthPlugin =
  (
    tools: LoginTools,
    { clientID: client_id, issuer, codexEndpoint, api }: LoginSettings["openai"],
    hasWebSockets: boolean,
  ): ServerPlugin =>
  () => {
    /** Once the directory has a login or a key for OpenAI. */
    let sockets: WebSocketFetch | undefined
    const isOwn = (url: URL) => isAt(url, api) || isAt(url, codexEndpoint)

    const exchange = Effect.fnUntraced(function* (code: string, redirect_uri: string, code_verifier: string) {
      const form = { grant_type: "authorization_code", code, redirect_uri, client_id, code_verifier }
      const answer = yield* askProvider(`${issuer}/oauth/token`, { form })
      if (!answer.ok) return yield* new LoginError({ message: `Token exchange failed: ${answer.status}` })
      return { ...loginOf(yield* tokensIn(answer, "The token response")), type: "success" as const }
    })

    const beginInBrowser = Effect.fnUntraced(function* () {
      const [{ verifier, challenge }, state] = [generatePKCE(), generateState()]
      const listener = yield* CallbackListener.listen({ port, path, state, provider: "ChatGPT" })
      const redirect_uri = `http://localhost:${port}${path}`
      const query = new URLSearchParams({
        response_type: "code",
        client_id,
        redirect_uri,
        scope: "openid profile email offline_access",
        code_challenge: challenge,
        code_challenge_method: "S256",
        id_token_add_organizations: "true",
        codex_cli_simplified_flow: "true",
        state,
        originator,
      })
      return {
        url: `${issuer}/oauth/authorize?${query}`,
        instructions: "Complete authorization in your browser. This window will close automatically.",
        finish: listener.receive((code) => exchange(code, redirect_uri, verifier)),
      }
    })

    const beginWithCode = Effect.fnUntraced(function* () {
      const devices = `${issuer}/api/accounts/deviceauth`
      const answer = yield* askProvider(`${devices}/usercode`, { json: { client_id } })
      const { device_auth_id, user_code, interval } = answer.fields
      if (!answer.ok || typeof user_code !== "string")
        return yield* new LoginError({ message: "Failed to initiate device authorization" })
      const ask = Effect.gen(function* (): Effect.fn.Return<Progress<Readonly<Record<string, unknown>>>, LoginError> {
        const { ok, status, fields } = yield* askProvider(`${devices}/token`, { json: { device_auth_id, user_code } })
        if (ok) return { is: "done", login: fields }
        if (status === 403 || status === 404) return { is: "pending" }
        return yield* new LoginError({ message: `Device authorization failed: ${status}` })
      })
      const finish = Effect.flatMap(pollDeviceCode({ interval }, ask), ({ authorization_code, code_verifier }) =>
        exchange(String(authorization_code), `${issuer}/deviceauth/callback`, String(code_verifier)),
      )
      return { url: `${issuer}/codex/device`, instructions: `Enter code: ${user_code}`, finish }
    })

    const renew = Effect.fnUntraced(function* (login: OauthLogin) {
      const form = { grant_type: "refresh_token", refresh_token: login.refresh, client_id }
      const answer = yield* askProvider(`${issuer}/oauth/token`, { form })
      if (!answer.ok) return yield* new LoginError({ message: `Token refresh failed: ${answer.status}` })
      return loginOf(yield* tokensIn(answer, "The token response"), login)
    })

    const inBrowser = tools.loginWith({ label: "ChatGPT Pro/Plus (browser)", begin: beginInBrowser })
    const withCode = tools.loginWith({ label: "ChatGPT Pro/Plus (headless)", begin: beginWithCode })
    const logins = client_id ? [inBrowser.method, withCode.method] : []

    return {
      provider: {
        id: provider,
        models: async (record, { auth }) => accountModels(record as ProviderV1.Info, auth),
      },
      auth: {
        provider,
        methods: [...logins, { type: "api", label: "Manually enter API Key" }],
        loader: async (auth) => {
          if (hasWebSockets) sockets ??= createWebSocketFetch({ isAllowed: isOwn })
          if ((await auth())?.type !== "oauth") return sockets && { fetch: sockets }
          const fetch = authorizedFetch(tools, {
            provider,
            renew,
            margin: 0,
            isOwn,
            ...(sockets && { send: sockets }),
            headers: ({ accountId }): Record<string, string> => (accountId ? { "ChatGPT-Account-Id": accountId } : {}),
            redirect: ({ pathname }) =>
              /\/v1\/responses|\/chat\/completions/.test(pathname) ? codexEndpoint : undefined,
          })
          return { apiKey: OAUTH_DUMMY_KEY, fetch }
        },
      },
      "chat.headers": ({ model, sessionID, agent }, { headers }) => {
        if (!isOpenAI(model)) return
        Object.assign(headers, { originator, "User-Agent": userAgent(), "session-id": sessionID })
        if (sockets && agent === "title") headers[TITLE_HEADER] = "true"
      },
      "chat.params": ({ model }, output) => {
        if (isOpenAI(model)) output.maxOutputTokens = undefined
      },
      event: ({ event: { type, properties } }) => {
        if (type === "session.deleted") sockets?.remove((properties as { readonly sessionID: string }).sessionID)
      },
      dispose: async () => {
        sockets?.close()
        await Promise.all([inBrowser.dispose(), withCode.dispose()])
      },
    }
  }
