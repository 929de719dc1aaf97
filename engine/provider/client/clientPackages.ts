/**
 * The packages that speak to providers. Each is loaded when a model first needs it: all of them together take longer than
 * the engine's start.
 */
import { own } from "../own.ts"
import type { MakeClient } from "./Client.ts"

/** For every endpoint that speaks chat completions. */
export const defaultPackage = "@ai-sdk/openai-compatible"

type Load = () => Promise<unknown>

const builtIn: Readonly<Record<string, Load>> = {
  "@ai-sdk/alibaba": async () => (await import("@ai-sdk/alibaba")).createAlibaba,
  "@ai-sdk/amazon-bedrock": async () => (await import("@ai-sdk/amazon-bedrock")).createAmazonBedrock,
  "@ai-sdk/amazon-bedrock/mantle": async () => (await import("@ai-sdk/amazon-bedrock/mantle")).createBedrockMantle,
  "@ai-sdk/anthropic": async () => (await import("@ai-sdk/anthropic")).createAnthropic,
  "@ai-sdk/azure": async () => (await import("@ai-sdk/azure")).createAzure,
  "@ai-sdk/cerebras": async () => (await import("@ai-sdk/cerebras")).createCerebras,
  "@ai-sdk/cohere": async () => (await import("@ai-sdk/cohere")).createCohere,
  "@ai-sdk/deepinfra": async () => (await import("@ai-sdk/deepinfra")).createDeepInfra,
  "@ai-sdk/gateway": async () => (await import("@ai-sdk/gateway")).createGateway,
  "@ai-sdk/github-copilot": async () => (await import("./copilot/createOpenaiCompatible.ts")).createOpenaiCompatible,
  "@ai-sdk/google": async () => (await import("@ai-sdk/google")).createGoogle,
  "@ai-sdk/google-vertex": async () => (await import("@ai-sdk/google-vertex")).createGoogleVertex,
  "@ai-sdk/google-vertex/anthropic": async () =>
    (await import("@ai-sdk/google-vertex/anthropic")).createGoogleVertexAnthropic,
  "@ai-sdk/groq": async () => (await import("@ai-sdk/groq")).createGroq,
  "@ai-sdk/mistral": async () => (await import("@ai-sdk/mistral")).createMistral,
  "@ai-sdk/openai": async () => (await import("@ai-sdk/openai")).createOpenAI,
  [defaultPackage]: async () => (await import("@ai-sdk/openai-compatible")).createOpenAICompatible,
  "@ai-sdk/perplexity": async () => (await import("@ai-sdk/perplexity")).createPerplexity,
  "@ai-sdk/togetherai": async () => (await import("@ai-sdk/togetherai")).createTogetherAI,
  "@ai-sdk/vercel": async () => (await import("@ai-sdk/vercel")).createVercel,
  "@ai-sdk/xai": async () => (await import("@ai-sdk/xai")).createXai,
  "@openrouter/ai-sdk-provider": async () => (await import("@openrouter/ai-sdk-provider")).createOpenRouter,
}

/** Installed when they are needed, in the versions that were tried. */
export const onDemand = {
  "@aws-sdk/credential-providers": "3.1199.0",
  "@llmgateway/ai-sdk-provider": "4.0.0",
  "ai-gateway-provider": "4.0.1",
  "gitlab-ai-provider": "6.25.1",
  "venice-ai-sdk-provider": "2.1.1",
} as const satisfies Readonly<Record<string, string>>

/** The package with its version, as the registry knows it. Nothing for a package that isn't one of ours. */
export const knownSpec = (name: string): string | undefined => {
  const version = own<string>(onDemand, name)
  return version && `${name}@${version}`
}

export const loadBuiltIn = async (name: string): Promise<MakeClient | undefined> =>
  (await own(builtIn, name)?.()) as MakeClient | undefined
