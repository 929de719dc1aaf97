/** Requests to Copilot's models, with the person's token and what Copilot wants to know of each. */
import type * as Auth from "../../foundation/credential/Auth.ts"
import { userAgent } from "../../foundation/login/askProvider.ts"
import { providerFetch } from "../../foundation/network/providerFetch.ts"
import { addressOf, headersOf, isAt, withoutPlaceholder } from "../authorizedFetch.ts"
import type { OauthLogin } from "../LoginTools.ts"
import { aboutRequest } from "./aboutRequest.ts"

export const copilotFetch =
  (
    read: () => Promise<Auth.Info | undefined>,
    /** Where the login's models answer. The token goes nowhere else. */
    apiOf: (login: OauthLogin) => string,
  ): typeof fetch =>
  async (input, init) => {
    const login = await read()
    const url = addressOf(input)
    if (login?.type !== "oauth" || !isAt(url, apiOf(login)))
      return providerFetch(input, withoutPlaceholder(input, init))
    const headers = headersOf(input, init)
    const { isFromAgent, hasPicture } = aboutRequest(url, init?.body)
    // The engine may know better: an agent also writes to the agents that it starts.
    if (!headers.has("x-initiator")) headers.set("x-initiator", isFromAgent ? "agent" : "user")
    if (hasPicture) headers.set("Copilot-Vision-Request", "true")
    headers.set("User-Agent", userAgent)
    headers.set("Authorization", `Bearer ${login.refresh}`)
    headers.set("Openai-Intent", "conversation-edits")
    headers.delete("x-api-key")
    return providerFetch(input, { ...init, headers })
  }
