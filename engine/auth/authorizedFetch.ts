/** Puts the token of a login on the requests to a provider's models, and keeps it fresh. */
import { Effect } from "effect"
import { type AuthError, OAUTH_DUMMY_KEY } from "../foundation/credential/Auth.ts"
import type { LoginError } from "../foundation/login/LoginError.ts"
import type { StoredLogin } from "../foundation/login/Renewal.ts"
import { providerFetch } from "../foundation/network/providerFetch.ts"
import type { LoginTools, OauthLogin } from "./LoginTools.ts"

export interface Access {
  readonly provider: string
  readonly renew: (login: OauthLogin) => Effect.Effect<OauthLogin, LoginError>
  /** How long before its end a token is renewed, in milliseconds. */
  readonly margin: number
  /** An opened project can lead a provider's requests anywhere, but the token only goes to the provider itself. */
  readonly isOwn: (url: URL, login: OauthLogin) => boolean
  /** Further headers of requests to it. */
  readonly headers?: (login: OauthLogin) => Readonly<Record<string, string>>
  /** Whether the provider may refuse a token before its end. It is renewed then, and the request repeated once. */
  readonly endsTokensEarly?: boolean
  /** Where requests go whose answer the account gets somewhere else. */
  readonly redirect?: (url: URL) => string | undefined
  readonly send?: typeof fetch
}

type Input = Parameters<typeof fetch>[0]

export const headersOf = (input: Input, init?: RequestInit): Headers => {
  const headers = new Headers(input instanceof Request ? input.headers : undefined)
  new Headers(init?.headers).forEach((value, name) => headers.set(name, value))
  return headers
}

export const addressOf = (input: Input): URL => new URL(input instanceof Request ? input.url : input)

export const isAt = (url: URL, address: string): boolean => url.origin === new URL(address).origin

/** A model's client wants a key, and was given one that means nothing. */
export const withoutPlaceholder = (input: Input, init?: RequestInit): RequestInit => {
  const headers = headersOf(input, init)
  if (headers.get("authorization")?.endsWith(OAUTH_DUMMY_KEY)) headers.delete("authorization")
  return { ...init, headers }
}

/** Where the login lies, for whoever renews it. */
export const storedLogin = (
  { auth }: LoginTools,
  { provider, renew }: Pick<Access, "provider" | "renew">,
): StoredLogin<OauthLogin, LoginError | AuthError> => ({
  name: provider,
  read: Effect.map(auth.get(provider), (credential) => (credential?.type === "oauth" ? credential : undefined)),
  replace: (old, login) => auth.replace(provider, old, login),
  renew,
})

const moved = (input: Input, address: string | undefined): Input => {
  if (address === undefined) return input
  return input instanceof Request ? new Request(address, input) : address
}

export const authorizedFetch = (tools: LoginTools, access: Access): typeof fetch => {
  const { margin, isOwn, send = providerFetch } = access
  const { renewal, run } = tools
  const stored = storedLogin(tools, access)

  const withToken = (input: Input, init: RequestInit | undefined, login: OauthLogin): RequestInit => {
    const headers = headersOf(input, init)
    for (const [name, value] of Object.entries(access.headers?.(login) ?? {})) headers.set(name, value)
    headers.set("authorization", `Bearer ${login.access}`)
    return { ...init, headers }
  }

  return async (input, init) => {
    const login = await run(renewal.fresh(stored, margin))
    const url = addressOf(input)
    if (!login || !isOwn(url, login)) return send(input, withoutPlaceholder(input, init))
    const target = moved(input, access.redirect?.(url))
    const response = await send(target, withToken(input, init, login))
    if (response.status !== 401 || !access.endsTokensEarly) return response
    const successor = await run(renewal.successor(stored, login))
    return successor ? send(target, withToken(input, init, successor)) : response
  }
}
