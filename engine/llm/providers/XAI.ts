import { ProviderID } from "../identifiers.ts"
import type { Model } from "../Model.ts"
import * as OpenAIResponses from "../protocols/OpenAIResponses.ts"
import type { Route } from "../route/Route.ts"
import * as AuthOptions from "./AuthOptions.ts"
import type { Connection, Facade } from "./Facade.ts"
import * as OpenAICompatible from "./OpenAICompatible.ts"
import { profiles } from "./profiles.ts"

export interface XAI extends Facade<Connection> {
  readonly responses: (modelID: string) => Model
  readonly chat: (modelID: string) => Model
}

export const id = ProviderID.make("xai")

export const configure = (input: Connection = {}): XAI => {
  const { apiKey, auth, baseURL = profiles.xai.baseURL, ...defaults } = input
  const connection = {
    ...defaults,
    provider: id,
    auth: AuthOptions.bearer({ apiKey, auth }, "XAI_API_KEY"),
    endpoint: { baseURL },
  }
  const on = (route: Route) => (modelID: string) => route.with(connection).model({ id: modelID })
  const responses = on(OpenAIResponses.route)
  return { id, configure, model: responses, responses, chat: on(OpenAICompatible.route) }
}

export const provider = configure()
export const { model, responses, chat } = provider
