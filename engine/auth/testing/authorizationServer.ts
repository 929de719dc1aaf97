/**
 * A real authorisation server on this machine, and a person who agrees to everything:
 *
 *     await using server = await openAuthorizationServer({ clientID: "tessaret", routes: { token: "/oauth/token" } })
 *     await server.visit(authorization.url)
 *
 * Its refresh tokens work once. One that comes back a second time logs the person out.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import Provider from "oidc-provider"

export interface Settings {
  readonly clientID: string
  /** Of a client that has one. */
  readonly secret?: string
  readonly routes?: Readonly<Record<string, string>>
  readonly redirects?: ReadonlyArray<string>
  readonly scopes?: ReadonlyArray<string>
  /** Of access tokens, in seconds. */
  readonly lifetime?: number
  /** Answers what the standard doesn't know. True when it has. */
  readonly before?: (request: IncomingMessage, response: ServerResponse, origin: string) => Promise<boolean>
}

const device = "urn:ietf:params:oauth:grant-type:device_code"

const configurationOf = ({ clientID, secret, routes, redirects = [], scopes = [], lifetime = 3600 }: Settings) => ({
  clients: [
    {
      client_id: clientID,
      ...(secret ? { client_secret: secret } : { token_endpoint_auth_method: "none" }),
      application_type: "native",
      grant_types: ["refresh_token", device, ...(redirects.length > 0 ? ["authorization_code"] : [])],
      response_types: redirects.length > 0 ? ["code"] : [],
      redirect_uris: redirects,
    },
  ],
  features: { devInteractions: { enabled: false }, deviceFlow: { enabled: true } },
  scopes: ["openid", "offline_access", ...scopes],
  routes,
  rotateRefreshToken: true,
  issueRefreshToken: () => true,
  interactions: { url: (_: unknown, { uid }: { readonly uid: string }) => `/agree/${uid}` },
  findAccount: (_: unknown, accountId: string) => ({ accountId, claims: () => ({ sub: accountId }) }),
  ttl: {
    AccessToken: lifetime,
    RefreshToken: 86_400,
    Grant: 86_400,
    Session: 86_400,
    Interaction: 600,
    DeviceCode: 600,
  },
})

const agree = async (provider: any, request: IncomingMessage, response: ServerResponse) => {
  const { prompt, params, session } = await provider.interactionDetails(request, response)
  if (prompt.name === "login")
    return provider.interactionFinished(request, response, { login: { accountId: "person" } })
  const grant = new provider.Grant({ accountId: session.accountId, clientId: params.client_id })
  grant.addOIDCScope(params.scope)
  const consent = { grantId: await grant.save() }
  return provider.interactionFinished(request, response, { consent }, { mergeWithLastSubmission: true })
}

const formIn = (page: string) => {
  const action = /<form[^>]* action="([^"]+)"/.exec(page)?.[1]
  const inputs = [...page.matchAll(/<input[^>]* name="([^"]+)"[^>]* value="([^"]*)"/g)]
  return action === undefined
    ? undefined
    : { action, fields: Object.fromEntries(inputs.map(([, name, value]) => [name!, value!])) }
}

/** A browser that submits each form. Gives the text of the last page. */
const browse = async (start: string): Promise<string> => {
  const cookies = new Map<string, string>()
  let [url, init]: [string, RequestInit] = [start, {}]
  for (let step = 0; step < 20; step++) {
    const cookie = [...cookies].map(([name, value]) => `${name}=${value}`).join("; ")
    const response = await fetch(url, { ...init, redirect: "manual", headers: { cookie } })
    for (const [name, value] of response.headers.getSetCookie().map((line) => line.split(";")[0]!.split("=")))
      cookies.set(name!, value!)
    const location = response.headers.get("location")
    const page = await response.text()
    const form = location ? undefined : formIn(page)
    if (!location && !form) return page
    url = new URL(location ?? form!.action, url).href
    init = form ? { method: "POST", body: new URLSearchParams({ ...form.fields, confirm: "yes" }) } : {}
  }
  throw new Error(`There is no end to ${start}`)
}

export const openAuthorizationServer = async (settings: Settings) => {
  const server = createServer()
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const provider = new Provider(origin, configurationOf(settings))
  const renewals = { granted: 0, refused: 0 }
  provider.on(
    "grant.success",
    ({ oidc }: any) => (renewals.granted += Number(oidc.params.grant_type === "refresh_token")),
  )
  provider.on(
    "grant.error",
    ({ oidc }: any) => (renewals.refused += Number(oidc?.params?.grant_type === "refresh_token")),
  )
  const answer = provider.callback()
  server.on("request", async (request, response) => {
    if (await settings.before?.(request, response, origin)) return
    await (request.url?.startsWith("/agree/") ? agree(provider, request, response) : answer(request, response))
  })
  return {
    origin,
    visit: browse,
    renewals,
    /** Whether it has issued this token, and the token still counts. */
    knows: async (token = "") => (await provider.AccessToken.find(token)) !== undefined,
    [Symbol.asyncDispose]: async () => {
      server.closeAllConnections()
      await new Promise((closed) => server.close(closed))
    },
  }
}
