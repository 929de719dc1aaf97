/** The providers that need more than an address and a key, in the order in which they are prepared. */
import { setOwnVariable } from "../../foundation/environment/sharedEnvironment.ts"
import type { Client, Language } from "../client/Client.ts"
import type { GetModel } from "../registry/RegistryState.ts"
import { azure, azureCognitiveServices } from "./azure.ts"
import { bedrock } from "./bedrock.ts"
import { cloudflareAIGateway, cloudflareWorkersAI } from "./cloudflare.ts"
import { gitlab } from "./gitlab.ts"
import { googleVertex, googleVertexAnthropic } from "./google.ts"
import { apiCredentialOf, configuredOptions, credentialOf, firstOf, type Loader } from "./Loader.ts"
import { ownHeaders } from "./ownHeaders.ts"
import { snowflakeCortex } from "./snowflake.ts"

/** What the hosted provider takes for its free models. */
const anonymousKey = "public"

/** In milliseconds. The answer to a hard question may take minutes to begin. */
export const OPENAI_HEADER_TIMEOUT_DEFAULT = 300_000

/** Client packages for other protocols lack the constructor. */
const responses: GetModel = (client, id) => (client.responses ?? client.languageModel)(id)

const withHeaders =
  (headers: Readonly<Record<string, string>>): Loader =>
  () => ({ autoload: false, options: { headers } })

const tessaret: Loader = ({ id, env: names, models }, surroundings) => {
  const { credentials, env } = surroundings
  const hasKey =
    firstOf(env, ...names) || credentialOf(credentials, id) || configuredOptions(surroundings, id)["apiKey"]
  if (hasKey) return { autoload: Object.keys(models).length > 0 }
  const free = Object.fromEntries(Object.entries(models).filter(([, { cost }]) => cost.input === 0))
  return { autoload: Object.keys(free).length > 0, options: { apiKey: anonymousKey }, models: free }
}

const offersResponses = (id: string) => Number(/^gpt-(\d+)/.exec(id)?.[1] ?? 0) >= 5 && !id.startsWith("gpt-5-mini")

export const selectCopilotLanguageModel = (client: Client, id: string, endpoint: unknown): Language => {
  const { responses, chat } = client
  if (endpoint === "responses" && responses) return responses(id)
  if (endpoint === "chat" && chat) return chat(id)
  return ((offersResponses(id) && responses) || chat || client.languageModel)(id)
}

const copilotModel: GetModel = (client, id, _, { api }) => selectCopilotLanguageModel(client, id, api.endpoint)

const sapAICore: Loader = ({ id }, { credentials }) => {
  // The package reads its key from there only.
  setOwnVariable("AICORE_SERVICE_KEY", apiCredentialOf(credentials, id)?.key)
  if (!process.env["AICORE_SERVICE_KEY"]) return { autoload: false, options: {} }
  const { AICORE_DEPLOYMENT_ID: deploymentId, AICORE_RESOURCE_GROUP: resourceGroup } = process.env
  return {
    autoload: true,
    options: { ...(deploymentId && { deploymentId }), ...(resourceGroup && { resourceGroup }) },
    getModel: (client, model) => (client as unknown as Client["languageModel"])(model),
  }
}

export const customLoaders: ReadonlyArray<readonly [string, Loader]> = [
  ["anthropic", withHeaders(ownHeaders.anthropic)],
  ["tessaret", tessaret],
  [
    "openai",
    () => ({ autoload: false, options: { headerTimeout: OPENAI_HEADER_TIMEOUT_DEFAULT }, getModel: responses }),
  ],
  ["meta", () => ({ autoload: false, getModel: responses })],
  ["xai", () => ({ autoload: false, options: {}, getModel: responses })],
  ["github-copilot", () => ({ autoload: false, options: {}, getModel: copilotModel })],
  ["azure", azure],
  ["azure-cognitive-services", azureCognitiveServices],
  ["amazon-bedrock", bedrock],
  ["llmgateway", withHeaders(ownHeaders.llmgateway)],
  ["openrouter", withHeaders(ownHeaders.openrouter)],
  [
    "nvidia",
    ({ source }) => ({
      autoload: source === "config",
      options: { headers: ownHeaders.nvidia },
    }),
  ],
  ["vercel", withHeaders(ownHeaders.vercel)],
  ["google-vertex", googleVertex],
  ["google-vertex-anthropic", googleVertexAnthropic],
  ["sap-ai-core", sapAICore],
  ["zenmux", withHeaders(ownHeaders.zenmux)],
  ["gitlab", gitlab],
  ["cloudflare-workers-ai", cloudflareWorkersAI],
  ["cloudflare-ai-gateway", cloudflareAIGateway],
  ["cerebras", withHeaders(ownHeaders.cerebras)],
  ["kilo", withHeaders(ownHeaders.kilo)],
  ["snowflake-cortex", snowflakeCortex],
]
