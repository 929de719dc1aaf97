import { ProviderID } from "../identifiers.ts"
import type { Model } from "../Model.ts"
import * as OpenAIChat from "../protocols/OpenAIChat.ts"
import * as OpenAIResponses from "../protocols/OpenAIResponses.ts"
import type { Route } from "../route/Route.ts"
import * as AuthOptions from "./AuthOptions.ts"
import type { Connection, Facade } from "./Facade.ts"
import { withOpenAIOptions } from "./openAIDefaults.ts"

export interface Input extends Connection {
  readonly queryParams?: Readonly<Record<string, string>> | undefined
}

export interface OpenAI extends Facade<Input> {
  readonly responses: (modelID: string) => Model
  readonly responsesWebSocket: (modelID: string) => Model
  readonly chat: (modelID: string) => Model
}

export const id = ProviderID.make("openai")

export const routes = [OpenAIResponses.route, OpenAIResponses.webSocketRoute, OpenAIChat.route] as const

export const configure = (input: Input = {}): OpenAI => {
  const { apiKey, auth, baseURL, queryParams: query, ...defaults } = input
  const connection = { auth: AuthOptions.bearer({ apiKey, auth }, "OPENAI_API_KEY"), endpoint: { baseURL, query } }
  const on = (route: Route, textVerbosity: boolean) => (modelID: string) =>
    route.with({ ...withOpenAIOptions(modelID, defaults, { textVerbosity }), ...connection }).model({ id: modelID })
  const responses = on(OpenAIResponses.route, true)
  return {
    id,
    configure,
    model: responses,
    responses,
    responsesWebSocket: on(OpenAIResponses.webSocketRoute, true),
    chat: on(OpenAIChat.route, false),
  }
}

export const provider = configure()
export const { model, responses, responsesWebSocket, chat } = provider
