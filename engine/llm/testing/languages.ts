/** Every language, with the model SDK's adapter that speaks it too. */
import { createAmazonBedrock } from "@ai-sdk/amazon-bedrock"
import { createAnthropic } from "@ai-sdk/anthropic"
import { createGoogle } from "@ai-sdk/google"
import { createOpenAI } from "@ai-sdk/openai"
import { createOpenAICompatible } from "@ai-sdk/openai-compatible"
import type { LanguageModel, ToolSet } from "ai"
import * as Auth from "../Auth.ts"
import type { JsonObject } from "../Options.ts"
import * as AnthropicMessages from "../protocols/AnthropicMessages.ts"
import * as BedrockConverse from "../protocols/BedrockConverse.ts"
import * as Gemini from "../protocols/Gemini.ts"
import * as OpenAIChat from "../protocols/OpenAIChat.ts"
import * as OpenAIResponses from "../protocols/OpenAIResponses.ts"
import type { Route } from "../route/Route.ts"

export interface Language {
  readonly route: Route
  readonly sdk: (baseURL: string) => LanguageModel
  /** For the provider, by its name. */
  readonly options?: Readonly<Record<string, JsonObject>>
  /** What the SDK has to be told of each tool. */
  readonly tool?: Partial<ToolSet[string]>
}

const responses = {
  sdk: (baseURL: string) => createOpenAI({ baseURL, apiKey: "key" }).responses("m"),
  options: { openai: { store: false, include: ["reasoning.encrypted_content"] } },
  tool: { strict: false },
}

export const languages: ReadonlyArray<Language> = [
  {
    route: OpenAIChat.route.with({ auth: Auth.bearer("key") }),
    sdk: (baseURL) => createOpenAICompatible({ name: "openai", baseURL, apiKey: "key", includeUsage: true })("m"),
  },
  {
    route: AnthropicMessages.route.with({ auth: Auth.header("x-api-key", "key") }),
    sdk: (baseURL) => createAnthropic({ baseURL, apiKey: "key" })("m"),
  },
  {
    route: BedrockConverse.route.with({ auth: Auth.bearer("key") }),
    sdk: (baseURL) => createAmazonBedrock({ baseURL, apiKey: "key", region: "eu-west-1" })("m"),
  },
  {
    route: Gemini.route.with({ auth: Auth.header("x-goog-api-key", "key") }),
    sdk: (baseURL) => createGoogle({ baseURL, apiKey: "key" })("m"),
  },
  { ...responses, route: OpenAIResponses.route.with({ auth: Auth.bearer("key") }) },
  { ...responses, route: OpenAIResponses.webSocketRoute.with({ auth: Auth.bearer("key") }) },
]
