import * as Auth from "../Auth.ts"
import { sse } from "../http/Framing.ts"
import { ProviderID } from "../identifiers.ts"
import type { Model } from "../Model.ts"
import * as OpenAIChat from "../protocols/OpenAIChat.ts"
import * as OpenAIResponses from "../protocols/OpenAIResponses.ts"
import * as Endpoint from "../route/Endpoint.ts"
import * as Route from "../route/Route.ts"
import * as AuthOptions from "./AuthOptions.ts"
import type { Connection, Facade } from "./Facade.ts"
import { withOpenAIOptions } from "./openAIDefaults.ts"

export interface Input extends Connection {
  /** That of the user's resource, in place of a base address. */
  readonly resourceName?: string | undefined
  readonly apiVersion?: string | undefined
  /** Chat completions in place of Responses. */
  readonly useCompletionUrls?: boolean | undefined
  readonly queryParams?: Readonly<Record<string, string>> | undefined
}

export interface Azure extends Facade<Input> {
  readonly responses: (modelID: string) => Model
  readonly chat: (modelID: string) => Model
}

export const id = ProviderID.make("azure")

const API_VERSION = "api-version"

export const routeAuth = Auth.remove("authorization")

/** Without an address: a key for Azure must not go to anybody else. */
const common = { provider: id, auth: routeAuth, framing: sse }
const endpointOf = (path: string) => ({ path, query: { [API_VERSION]: "v1" } }) satisfies Endpoint.Endpoint

export const responsesRoute = Route.make({
  ...common,
  id: "azure-openai-responses",
  protocol: OpenAIResponses.protocol,
  endpoint: endpointOf(OpenAIResponses.PATH),
  defaults: OpenAIResponses.route.defaults,
})
export const chatRoute = Route.make({
  ...common,
  id: "azure-openai-chat",
  protocol: OpenAIChat.protocol,
  endpoint: endpointOf(OpenAIChat.PATH),
})
export const routes = [responsesRoute, chatRoute] as const

export const resourceBaseURL = (resourceName: string): string =>
  `https://${resourceName.trim()}.openai.azure.com/openai/v1`

export const configure = (input: Input = {}): Azure => {
  const { apiKey, auth, baseURL, resourceName, apiVersion, useCompletionUrls, queryParams, ...defaults } = input
  const key = AuthOptions.header({ apiKey }, "api-key", "AZURE_OPENAI_API_KEY")
  const connection = {
    auth: auth ?? routeAuth.andThen(key),
    endpoint: {
      baseURL: baseURL ?? (resourceName?.trim() ? resourceBaseURL(resourceName) : undefined),
      query: { [API_VERSION]: apiVersion || "v1", ...queryParams },
    },
  }
  const on = (route: Route.Route) => (modelID: string) =>
    route
      .with({ ...withOpenAIOptions(modelID, defaults, { textVerbosity: false }), ...connection })
      .model({ id: modelID })
  const responses = on(responsesRoute)
  const chat = on(chatRoute)
  return { id, configure, responses, chat, model: useCompletionUrls === true ? chat : responses }
}

export const provider = { id, configure } as const
