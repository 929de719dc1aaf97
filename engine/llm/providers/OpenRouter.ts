import { Effect, Schema } from "effect"
import { sse } from "../http/Framing.ts"
import { ProviderID } from "../identifiers.ts"
import type { LLMRequest } from "../LLMRequest.ts"
import { isRecord, type JsonObject } from "../Options.ts"
import * as OpenAIChat from "../protocols/OpenAIChat.ts"
import * as Endpoint from "../route/Endpoint.ts"
import * as Protocol from "../route/Protocol.ts"
import * as Route from "../route/Route.ts"
import * as AuthOptions from "./AuthOptions.ts"
import type { Connection, Facade } from "./Facade.ts"
import { profiles } from "./profiles.ts"

export const id = ProviderID.make("openrouter")
export const profile = profiles.openrouter

/** Chat completions, with whatever the provider passes on to the maker of a model. */
export const OpenRouterBody = Schema.StructWithRest(Schema.Struct(OpenAIChat.bodyFields), [
  Schema.Record(Schema.String, Schema.Unknown),
])

export const bodyOptions = ({ providerOptions }: LLMRequest): JsonObject => {
  const { usage, reasoning, promptCacheKey } = providerOptions?.["openrouter"] ?? {}
  return {
    ...(usage === true && { usage: { include: true } }),
    ...(isRecord(usage) && { usage }),
    ...(isRecord(reasoning) && { reasoning }),
    ...(typeof promptCacheKey === "string" && { prompt_cache_key: promptCacheKey }),
  }
}

export const protocol = Protocol.make({
  id: "openrouter-chat",
  body: {
    schema: OpenRouterBody,
    from: (request) => Effect.map(OpenAIChat.fromRequest(request), (body) => ({ ...body, ...bodyOptions(request) })),
  },
  stream: OpenAIChat.protocol.stream,
})

export const route = Route.make({
  id: "openrouter",
  provider: id,
  protocol,
  endpoint: Endpoint.path(OpenAIChat.PATH, profile),
  framing: sse,
})
export const routes = [route] as const

export const configure = (input: Connection = {}): Facade<Connection> => {
  const { apiKey, auth, baseURL, ...defaults } = input
  const own = route.with({
    ...defaults,
    auth: AuthOptions.bearer({ apiKey, auth }, "OPENROUTER_API_KEY"),
    endpoint: { baseURL },
  })
  return { id, configure, model: (modelID) => own.model({ id: modelID }) }
}

export const provider = configure()
export const { model } = provider
