import { ProviderID } from "../identifiers.ts"
import * as AnthropicMessages from "../protocols/AnthropicMessages.ts"
import * as AuthOptions from "./AuthOptions.ts"
import type { Connection, Facade } from "./Facade.ts"

export const id = ProviderID.make("anthropic")

export const routes = [AnthropicMessages.route] as const

export const configure = (input: Connection = {}): Facade<Connection> => {
  const { apiKey, auth, baseURL, ...defaults } = input
  const route = AnthropicMessages.route.with({
    ...defaults,
    auth: AuthOptions.header({ apiKey, auth }, "x-api-key", "ANTHROPIC_API_KEY"),
    endpoint: { baseURL },
  })
  return { id, configure, model: (modelID) => route.model({ id: modelID }) }
}

export const provider = configure()
export const { model } = provider
