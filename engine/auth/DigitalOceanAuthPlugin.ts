/** People log in to DigitalOcean in the browser. Their routers there become models. */
import { Effect } from "effect"
import type * as Auth from "../foundation/credential/Auth.ts"
import { conceal } from "../foundation/log/secrets.ts"
import * as CallbackListener from "../foundation/login/callbackListener.ts"
import { generateState } from "../foundation/login/pkce.ts"
import type { ServerPlugin } from "../plugin/PluginHooks.ts"
import type * as ProviderV1 from "../provider/ProviderV1.ts"
import { listRouters, parseRoutersJSON, type Router, routerModel } from "./digitalocean/routers.ts"
import type { LoginSettings } from "./LoginSettings.ts"
import type { LoginTools } from "./LoginTools.ts"

const provider = "digitalocean"
const port = 1456
const path = "/auth/callback"
const scope = "genai:read inference:query"

/** In milliseconds. */
const refreshInterval = 300_000

const usualSeconds = 2_592_000

/** What is kept of the routers. The store knows texts only. */
const fetched = (routers: ReadonlyArray<Router>) => ({
  routers: JSON.stringify(routers),
  routers_fetched_at: String(Date.now()),
})

const lifetimeOf = (seconds = ""): number => {
  const lifetime = Number.parseInt(seconds, 10)
  return lifetime > 0 ? lifetime * 1000 : usualSeconds * 1000
}

type Key = typeof Auth.Api.Type

export const DigitalOceanAuthPlugin =
  ({ loginWith, auth, run, openPage }: LoginTools, settings: LoginSettings["digitalocean"]): ServerPlugin =>
  () => {
    const { clientID: client_id, authorize, api, inference } = settings

    const begin = Effect.fnUntraced(function* () {
      const state = generateState()
      const tokenPath = "/auth/token"
      const listener = yield* CallbackListener.listen({ port, path, tokenPath, state, provider: "DigitalOcean" })
      const redirect_uri = `http://localhost:${port}${path}`
      const query = new URLSearchParams({ response_type: "token", client_id, redirect_uri, scope, state })
      const url = `${authorize}?${query}`
      const finish = Effect.fnUntraced(function* (token: string, { expires_in }: CallbackListener.Parameters) {
        conceal(token)
        const routers = yield* Effect.orElseSucceed(listRouters(api, token), () => [])
        const metadata = {
          oauth_access: token,
          oauth_expires: String(Date.now() + lifetimeOf(expires_in)),
          oauth_scopes: scope,
          ...fetched(routers),
        }
        return { type: "success" as const, key: token, metadata }
      })
      openPage(url)
      return {
        url,
        instructions:
          "Sign in to DigitalOcean in your browser. Tessaret will use your DigitalOcean API token directly for inference and load your Inference Routers. Re-run /connect to refresh routers later.",
        finish: listener.receive(finish),
      }
    })

    /** The stored ones, while they are new, the login has ended, or DigitalOcean doesn't tell others. */
    const routersOf = Effect.fnUntraced(function* (login: Key) {
      const { metadata = {} } = login
      const { oauth_access: token, oauth_expires, routers_fetched_at } = metadata
      const stored = parseRoutersJSON(metadata["routers"])
      const now = Date.now()
      const isNew = now - (Number(routers_fetched_at) || 0) <= refreshInterval
      if (!token || !(Number(oauth_expires) > now) || isNew) return stored
      const routers = yield* Effect.orElseSucceed(listRouters(api, token), () => undefined)
      if (!routers) return stored
      const renewed = { ...login, metadata: { ...metadata, ...fetched(routers) } }
      yield* Effect.ignore(auth.replace(provider, login, renewed))
      return routers
    })

    const login = loginWith({ label: "Login with DigitalOcean", begin })
    return {
      provider: {
        id: provider,
        models: async (record, { auth }) => {
          const { models } = record as ProviderV1.Info
          if (auth?.type !== "api") return models
          const found = (await run(routersOf(auth))).map((router) => routerModel(router, inference))
          return { ...Object.fromEntries(found.map((model) => [model.id, model])), ...models }
        },
      },
      auth: {
        provider,
        methods: [...(client_id ? [login.method] : []), { type: "api", label: "Paste Model Access Key" }],
      },
      dispose: login.dispose,
    }
  }
