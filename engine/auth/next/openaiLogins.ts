/** People with a ChatGPT subscription use it for the models of OpenAI, in place of a key. */
import { Effect } from "effect"
import { userAgent } from "../../foundation/login/askProvider.ts"
import * as OpenAIResponses from "../../llm/protocols/OpenAIResponses.ts"
import type * as Credential from "../../provider/next/Credential.ts"
import * as Integration from "../../provider/next/Integration.ts"
import type { ProviderPlugin } from "../../provider/next/plugins/ProviderPlugin.ts"
import {
  accountHeaders,
  type ChatGPTTokens,
  chatGPTLogin,
  isOpenAIs,
  labels,
  originator,
} from "../chatgpt/chatGPTLogin.ts"
import type { LoginSettings } from "../LoginSettings.ts"

const integrationID = Integration.ID.make("openai")

const accountIn = ({ metadata }: Credential.OAuth): Pick<ChatGPTTokens, "accountId"> => {
  const accountId = metadata?.["accountID"]
  return typeof accountId === "string" ? { accountId } : {}
}

const credentialOf =
  (methodID: Integration.MethodID) =>
  ({ accountId: accountID, ...tokens }: ChatGPTTokens): Credential.OAuth => ({
    type: "oauth",
    methodID,
    ...tokens,
    ...(accountID !== undefined && { metadata: { accountID } }),
  })

export const openaiLogins = (settings: LoginSettings["openai"]): ProviderPlugin["effect"] => {
  const { beginInBrowser, beginWithCode, renew } = chatGPTLogin(settings)
  const isOwn = isOpenAIs(settings)
  /** The protocol puts the last part behind it by itself. */
  const accountModels = settings.codexEndpoint.replace(/\/responses$/, "")

  const loginWith = (name: string, label: string, begin: typeof beginInBrowser | typeof beginWithCode) => {
    const id = Integration.MethodID.make(name)
    const toCredential = credentialOf(id)
    const login: Integration.Login = {
      integrationID,
      method: { id, type: "oauth", label },
      authorize: () =>
        Effect.map(begin(), ({ url, instructions, finish }) => ({
          mode: "auto",
          url,
          instructions,
          callback: Effect.map(finish, toCredential),
        })),
      refresh: (old) => Effect.map(renew({ refresh: old.refresh, ...accountIn(old) }), toCredential),
      destination: (login, url) => {
        const address = url === undefined ? undefined : URL.parse(url)
        if (url !== undefined && !(address && isOwn(address))) return undefined
        const headers = { originator, "User-Agent": userAgent, ...accountHeaders(accountIn(login).accountId) }
        return { url: accountModels, headers, route: OpenAIResponses.subscriptionRoute }
      },
    }
    return login
  }

  const logins = [
    loginWith("chatgpt-browser", labels.browser, beginInBrowser),
    loginWith("chatgpt-headless", labels.code, beginWithCode),
  ]
  return ({ integration }) =>
    settings.clientID
      ? Effect.asVoid(integration.transform(({ method }) => logins.forEach((login) => method.update(login))))
      : Effect.void
}
