/** The ways into a ChatGPT account, for both generations of the engine. */
import { Effect } from "effect"
import { askProvider, expiryOf, type Tokens, tokensIn } from "../../foundation/login/askProvider.ts"
import * as CallbackListener from "../../foundation/login/callbackListener.ts"
import { LoginError } from "../../foundation/login/LoginError.ts"
import { generatePKCE, generateState } from "../../foundation/login/pkce.ts"
import { pollDeviceCode, type Progress } from "../../foundation/login/pollDeviceCode.ts"
import { isAt } from "../authorizedFetch.ts"
import type { LoginSettings } from "../LoginSettings.ts"
import { accountIdOf } from "./accountIdOf.ts"

/**
 * The listener and the `redirect_uri` are both built from these two, so they can't drift apart.
 */
const port = 1455
const path = "/auth/callback"

export const originator = "tessaret"

export const labels = { browser: "ChatGPT Pro/Plus (browser)", code: "ChatGPT Pro/Plus (headless)" }

export interface ChatGPTTokens {
  readonly access: string
  readonly refresh: string
  readonly expires: number
  readonly accountId?: string
}

/** A login that waits for the person. */
export interface Begun {
  readonly url: string
  readonly instructions: string
  /**
   * To be run once the person has the address: it waits for them and then yields the tokens.
   */
  readonly finish: Effect.Effect<ChatGPTTokens, LoginError>
}

/**
 * The second argument is the login being renewed. An answer to a renewal may omit the refresh
 * token or name no account, and the earlier values are kept then. A first login passes nothing.
 */
const loginOf = (tokens: Tokens, { refresh, accountId }: Partial<ChatGPTTokens> = {}): ChatGPTTokens => {
  // The id found in the new tokens goes before the remembered one.
  const account = accountIdOf(tokens) ?? accountId
  return {
    access: tokens.access_token,
    refresh: tokens.refresh_token || refresh || "",
    expires: expiryOf(tokens),
    ...(account !== undefined && { accountId: account }),
  }
}

/** Tokens go nowhere else. */
export const isOpenAIs =
  ({ api, codexEndpoint }: Pick<LoginSettings["openai"], "api" | "codexEndpoint">) =>
  (url: URL): boolean =>
    isAt(url, api) || isAt(url, codexEndpoint)

/** What every request to the account's models carries. */
export const accountHeaders = (accountId: string | undefined): Readonly<Record<string, string>> =>
  accountId ? { "ChatGPT-Account-Id": accountId } : {}

/**
 * Both ways in end in `exchange`, and `exchange` and `renew` both end in `loginOf`, so logins have
 * one shape however they came about.
 */
export const chatGPTLogin = ({ clientID: client_id, issuer }: Pick<LoginSettings["openai"], "clientID" | "issuer">) => {
  // The address and the verifier must belong to the same authorization as the code, or the server
  // won't accept it. That's why each way in passes its own.
  const exchange = Effect.fnUntraced(function* (code: string, redirect_uri: string, code_verifier: string) {
    const form = { grant_type: "authorization_code", code, redirect_uri, client_id, code_verifier }
    const answer = yield* askProvider(`${issuer}/oauth/token`, { form })
    if (!answer.ok) return yield* new LoginError({ message: `Token exchange failed: ${answer.status}` })
    return loginOf(yield* tokensIn(answer, "The token response"))
  })

  const beginInBrowser = Effect.fnUntraced(function* () {
    // Only the challenge travels in the address. The verifier stays in this closure until the
    // exchange, and the state goes both to the listener and into the query, so that the callback
    // can be matched to this login.
    const [{ verifier, challenge }, state] = [generatePKCE(), generateState()]
    // Listening starts before the address is returned, so the browser can't come back to a port
    // where nobody waits yet.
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
    // A refusal and an answer without a code to show end the same way, since the person would have
    // nothing to type in.
    if (!answer.ok || typeof user_code !== "string")
      return yield* new LoginError({ message: "Failed to initiate device authorization" })
    // One question to the server, which `pollDeviceCode` is given together with the server's
    // `interval`. When it's done, the fields of the answer are passed on whole, as they hold the
    // code and the verifier for the exchange.
    const ask = Effect.gen(function* (): Effect.fn.Return<Progress<Readonly<Record<string, unknown>>>, LoginError> {
      const { ok, status, fields } = yield* askProvider(`${devices}/token`, { json: { device_auth_id, user_code } })
      if (ok) return { is: "done", login: fields }
      // These two statuses mean here that the person hasn't finished. Any other refusal ends the
      // login with an error.
      if (status === 403 || status === 404) return { is: "pending" }
      return yield* new LoginError({ message: `Device authorization failed: ${status}` })
    })
    // No listener and no `generatePKCE` in this way: the server's answer brings the verifier along
    // with the code, and the redirect address is a page of the issuer.
    const finish = Effect.flatMap(pollDeviceCode({ interval }, ask), ({ authorization_code, code_verifier }) =>
      exchange(String(authorization_code), `${issuer}/deviceauth/callback`, String(code_verifier)),
    )
    return { url: `${issuer}/codex/device`, instructions: `Enter code: ${user_code}`, finish }
  })

  const renew = Effect.fnUntraced(function* (login: Pick<ChatGPTTokens, "refresh" | "accountId">) {
    const form = { grant_type: "refresh_token", refresh_token: login.refresh, client_id }
    const answer = yield* askProvider(`${issuer}/oauth/token`, { form })
    if (!answer.ok) return yield* new LoginError({ message: `Token refresh failed: ${answer.status}` })
    // Handing over the old login lets its refresh token and account id survive an answer without
    // them.
    return loginOf(yield* tokensIn(answer, "The token response"), login)
  })

  return { beginInBrowser, beginWithCode, renew }
}
