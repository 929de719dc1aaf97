/** Makes a request of the engine's own client from what the loop asks of the model SDK. */
import type { ModelMessage, ToolSet } from "ai"
import * as LLM from "../../llm/LLM.ts"
import type { LLMRequest } from "../../llm/LLMRequest.ts"
import type { Model } from "../../llm/Model.ts"
import type { JsonObject, ProviderOptions } from "../../llm/Options.ts"
import * as OpenAIChat from "../../llm/protocols/OpenAIChat.ts"
import type { Connection } from "../../llm/providers/Facade.ts"
import {
  AmazonBedrock,
  Anthropic,
  Azure,
  Google,
  OpenAI,
  OpenAICompatible,
  OpenRouter,
} from "../../llm/providers/providers.ts"
import { own } from "../own.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import type * as Sdk from "../transform/Message.ts"
import { convertMessages, withLines } from "./convertMessages.ts"
import type { Generation } from "./nativeOptions.ts"
import { schemaOf } from "./nativeTools.ts"

type Headers = Readonly<Record<string, string>>

interface Place {
  readonly model: ProviderV1.Model
  readonly apiKey?: string | undefined
  readonly baseURL?: string | undefined
  readonly headers?: Headers | undefined
}

export interface RequestInput extends Place {
  /** Comes before the system messages. */
  readonly system?: ReadonlyArray<string> | undefined
  readonly messages: ReadonlyArray<ModelMessage>
  readonly tools?: ToolSet | undefined
  readonly toolChoice?: LLM.RequestInput["toolChoice"]
  readonly generation?: Generation | undefined
  readonly providerOptions?: ProviderOptions | undefined
  readonly body?: JsonObject | undefined
}

interface Offer {
  readonly choose: (connection: Connection, model: ProviderV1.Model) => Model
  readonly needsBaseURL?: boolean
}

/** By the client packages whose place they take. */
const offers: Readonly<Record<string, Offer>> = {
  "@ai-sdk/openai": { choose: (connection, { api }) => OpenAI.configure(connection).responses(api.id) },
  "@ai-sdk/azure": {
    choose: (connection, { api }) => Azure.configure(connection).responses(api.id),
    needsBaseURL: true,
  },
  "@ai-sdk/anthropic": { choose: (connection, { api }) => Anthropic.configure(connection).model(api.id) },
  "@ai-sdk/google": { choose: (connection, { api }) => Google.configure(connection).model(api.id) },
  "@ai-sdk/amazon-bedrock": { choose: (connection, { api }) => AmazonBedrock.configure(connection).model(api.id) },
  "@ai-sdk/openai-compatible": {
    choose: (connection, { api, providerID: provider }) =>
      OpenAICompatible.configure({ ...connection, provider }).model(api.id),
    needsBaseURL: true,
  },
  "@openrouter/ai-sdk-provider": { choose: (connection, { api }) => OpenRouter.configure(connection).model(api.id) },
}

const placeOf = (input: Place | ProviderV1.Model): Place => ("model" in input ? input : { model: input })

export const model = (input: Place | ProviderV1.Model, more: Headers = {}): Model => {
  const { model: wanted, apiKey, headers, ...place } = placeOf(input)
  const { api, providerID, id, limit } = wanted
  const offer = own<Offer>(offers, api.npm)
  if (!offer) throw new Error(`Native LLM request adapter does not support provider package ${api.npm}`)
  const baseURL = place.baseURL ?? (api.url || undefined)
  if (offer.needsBaseURL && baseURL === undefined) {
    throw new Error(`Native LLM request adapter requires a base URL for ${providerID}/${id}`)
  }
  const connection = {
    apiKey,
    baseURL,
    headers: { ...wanted.headers, ...headers, ...more },
    limits: { context: limit.context, output: limit.output },
  }
  return offer.choose(connection, wanted)
}

export const request = (input: RequestInput): LLMRequest => {
  const { system: texts = [], messages, tools = {}, toolChoice, generation, providerOptions, body } = input
  const conversation = convertMessages(messages as unknown as Sdk.Messages)
  const isChosen = Object.values({ ...generation }).some((value) => value !== undefined)
  const asked = model(input)
  const isChat = asked.route.protocol === OpenAIChat.ADAPTER_ID
  return LLM.request({
    model: asked,
    system: [...texts.map((text) => ({ type: "text", text }) as const), ...conversation.system],
    messages: isChat ? conversation.messages.map(withLines) : conversation.messages,
    tools: Object.entries(tools).map(([name, tool]) => ({
      name,
      description: String(tool.description ?? ""),
      inputSchema: schemaOf(tool),
    })),
    toolChoice,
    ...(isChosen && { generation }),
    ...(providerOptions && { providerOptions }),
    ...(body && Object.keys(body).length > 0 && { http: { body } }),
    // The messages say themselves what is worth keeping.
    cache: "none",
  })
}
