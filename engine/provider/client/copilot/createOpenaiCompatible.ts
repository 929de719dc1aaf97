/** The client of GitHub Copilot, which speaks both protocols of OpenAI for models of several makers. */
import { VERSION } from "@ai-sdk/openai-compatible"
import type { LanguageModelV4 } from "@ai-sdk/provider"
import { withUserAgentSuffix } from "@ai-sdk/provider-utils"
import { chatModel } from "./chatModel.ts"
import { responsesModel } from "./responsesModel.ts"

export interface Options {
  readonly baseURL?: string
  readonly apiKey?: string
  readonly headers?: Readonly<Record<string, string>>
  /** Of the provider. */
  readonly name?: string
  readonly fetch?: typeof fetch
}

export interface Connection {
  readonly provider: string
  readonly url: (request: { readonly path: string }) => string
  readonly headers: () => Record<string, string>
  readonly fetch: typeof fetch
}

export const createOpenaiCompatible = (options: Options = {}) => {
  const { baseURL = "https://api.openai.com/v1", apiKey, headers, name = "openai-compatible" } = options
  const address = baseURL.replace(/\/$/, "")
  if (!address) throw new Error("baseURL is required")
  const own = { ...(apiKey && { authorization: `Bearer ${apiKey}` }), ...headers }
  const connection: Connection = {
    provider: name,
    url: ({ path }) => address + path,
    headers: () => withUserAgentSuffix(own, `ai-sdk/openai-compatible/${VERSION}`),
    fetch: options.fetch ?? fetch,
  }
  const chat = (id: string): LanguageModelV4 => chatModel(id, connection)
  const responses = (id: string): LanguageModelV4 => responsesModel(id, connection)
  return Object.assign((id: string) => chat(id), { languageModel: chat, chat, responses })
}
