import { ProviderID } from "../identifiers.ts"
import * as Gemini from "../protocols/Gemini.ts"
import * as AuthOptions from "./AuthOptions.ts"
import type { Connection, Facade } from "./Facade.ts"

export const id = ProviderID.make("google")

export const routes = [Gemini.route] as const

export const configure = (input: Connection = {}): Facade<Connection> => {
  const { apiKey, auth, baseURL, ...defaults } = input
  const route = Gemini.route.with({
    ...defaults,
    auth: AuthOptions.header({ apiKey, auth }, "x-goog-api-key", "GOOGLE_GENERATIVE_AI_API_KEY"),
    endpoint: { baseURL },
  })
  return { id, configure, model: (modelID) => route.model({ id: modelID }) }
}

export const provider = configure()
export const { model } = provider
