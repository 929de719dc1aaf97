/** People with a ChatGPT subscription use it for the models of OpenAI, in place of a key. */
import { Effect } from "effect"
import { OAUTH_DUMMY_KEY } from "../foundation/credential/Auth.ts"
import type { LoginError } from "../foundation/login/LoginError.ts"
import type { ServerPlugin } from "../plugin/PluginHooks.ts"
import {
  createWebSocketFetch,
  TITLE_HEADER,
  type WebSocketFetch,
} from "../provider/client/socket/createWebSocketFetch.ts"
import { userAgent } from "../provider/loader/Loader.ts"
import type * as ProviderV1 from "../provider/ProviderV1.ts"
import { accountModels } from "./chatgpt/accountModels.ts"
import { accountHeaders, type Begun, chatGPTLogin, isOpenAIs, labels, originator } from "./chatgpt/chatGPTLogin.ts"
import { authorizedFetch } from "./authorizedFetch.ts"
import type { LoginSettings } from "./LoginSettings.ts"
import type { LoginTools, OauthLogin } from "./LoginTools.ts"

const provider = "openai"
/** The same login, as a plugin hands it over. */
const stored = <R>(begun: Effect.Effect<Begun, LoginError, R>) =>
  Effect.map(begun, ({ finish, ...others }) => ({
    ...others,
    finish: Effect.map(finish, (tokens) => ({ type: "success" as const, ...tokens })),
  }))

/**
 * The chat hooks are handed models of other providers too, so they ask this before they change
 * anything.
 */
const isOpenAI = (model: unknown) => (model as ProviderV1.Model).providerID === provider

/**
 * The outer call fixes the tools and settings. Each call of the inner function has sockets and
 * logins of its own, which its `dispose` ends.
 */
export const CodexAuthPlugin =
  (tools: LoginTools, settings: LoginSettings["openai"], hasWebSockets: boolean): ServerPlugin =>
  () => {
    /** Once the directory has a login or a key for OpenAI. */
    let sockets: WebSocketFetch | undefined
    const { codexEndpoint } = settings
    const isOwn = isOpenAIs(settings)

    const account = chatGPTLogin(settings)
    const inBrowser = tools.loginWith({ label: labels.browser, begin: () => stored(account.beginInBrowser()) })
    const withCode = tools.loginWith({ label: labels.code, begin: () => stored(account.beginWithCode()) })
    // Renewed tokens come without the `type` by which the loader recognises a login, so it is
    // added here.
    const renew = (login: OauthLogin) =>
      Effect.map(account.renew(login), (tokens): OauthLogin => ({ type: "oauth", ...tokens }))
    // Without a client ID neither login is offered, and the key remains as the one method.
    const logins = settings.clientID ? [inBrowser.method, withCode.method] : []

    return {
      provider: {
        id: provider,
        models: async (record, { auth }) => accountModels(record as ProviderV1.Info, auth),
      },
      auth: {
        provider,
        methods: [...logins, { type: "api", label: "Manually enter API Key" }],
        loader: async (auth) => {
          // `??=` keeps the sockets of an earlier load. A new set each time would leave the old
          // ones open, where `dispose` can't reach them.
          if (hasWebSockets) sockets ??= createWebSocketFetch({ isAllowed: isOwn })
          // With a key, the sockets alone stand in for `fetch`. Without sockets either, the loader
          // returns undefined.
          if ((await auth())?.type !== "oauth") return sockets && { fetch: sockets }
          const fetch = authorizedFetch(tools, {
            provider,
            renew,
            margin: 0,
            isOwn,
            ...(sockets && { send: sockets }),
            headers: ({ accountId }) => accountHeaders(accountId),
            // `/v1/responses` and `/v1/chat/completions` both match and go to `codexEndpoint`. A
            // path such as `/v1/models` gives undefined, so no other address is named for it.
            redirect: ({ pathname }) =>
              /\/v1\/responses|\/chat\/completions/.test(pathname) ? codexEndpoint : undefined,
          })
          // The key just fills the place of a real one. The login itself goes in through `fetch`.
          return { apiKey: OAUTH_DUMMY_KEY, fetch }
        },
      },
      "chat.headers": ({ model, sessionID, agent }, { headers }) => {
        if (!isOpenAI(model)) return
        Object.assign(headers, { originator, "User-Agent": userAgent(), "session-id": sessionID })
        // The mark comes from the module of the socket `fetch`, so it is left off when there are
        // no sockets.
        if (sockets && agent === "title") headers[TITLE_HEADER] = "true"
      },
      "chat.params": ({ model }, output) => {
        // Drops a limit that was set earlier, for OpenAI's models alone.
        if (isOpenAI(model)) output.maxOutputTokens = undefined
      },
      event: ({ event: { type, properties } }) => {
        // Lets go of what the sockets hold for a session once it is deleted, rather than at
        // `dispose`.
        if (type === "session.deleted") sockets?.remove((properties as { readonly sessionID: string }).sessionID)
      },
      dispose: async () => {
        sockets?.close()
        await Promise.all([inBrowser.dispose(), withCode.dispose()])
      },
    }
  }
