/**
 * What makes the providers of the catalogue work. The order counts: later rows see what earlier ones did, and the last ones
 * only make a client where nobody else has made one.
 */
import { Effect } from "effect"
import type * as Npm from "../../../package/Npm.ts"
import { defaultPackage } from "../../client/clientPackages.ts"
import { installer } from "../../client/installer.ts"
import { selectCopilotLanguageModel } from "../../loader/customLoaders.ts"
import { ownHeaders } from "../../loader/ownHeaders.ts"
import { withoutTools } from "../../registry/offeredModels.ts"
import {
  type Adaptation,
  addHeaders,
  calledThrough,
  makeClient,
  modelsOf,
  pluginOf,
  setHeaders,
  through,
} from "./adaptation.ts"
import * as cloud from "./cloudAdaptations.ts"
import { define, type ProviderPlugin } from "./ProviderPlugin.ts"

/** Gateways with a name, which are called like any other endpoint. */
const at =
  (address: string): NonNullable<Adaptation["concerns"]> =>
  (provider) =>
    calledThrough(defaultPackage)(provider) && provider.api.url === address

const responsesOf = (id: string) => modelsOf(id, ({ sdk, model }) => (sdk.responses ?? sdk.languageModel)(model.api.id))

const { "X-BILLING-INVOKE-ORIGIN": origin, ...referrer } = ownHeaders.nvidia

const llmgateway: Adaptation = {
  id: "llmgateway",
  onlyConnectable: true,
  concerns: (provider) => !provider.disabled && at("https://api.llmgateway.io/v1")(provider),
  change: setHeaders(ownHeaders.llmgateway),
}

const adaptations: ReadonlyArray<Adaptation> = [
  through("alibaba", "@ai-sdk/alibaba"),
  cloud.amazonBedrock,
  through("anthropic", "@ai-sdk/anthropic", { change: setHeaders(ownHeaders.anthropic) }),
  cloud.azureCognitiveServices,
  cloud.azure,
  through("cerebras", "@ai-sdk/cerebras", { change: setHeaders(ownHeaders.cerebras) }),
  cloud.cloudflareAIGateway,
  cloud.cloudflareWorkersAI,
  through("cohere", "@ai-sdk/cohere"),
  through("deepinfra", "@ai-sdk/deepinfra"),
  through("gateway", "@ai-sdk/gateway"),
  through("github-copilot", "@ai-sdk/github-copilot", {
    concerns: ({ id }) => id === "github-copilot",
    withoutModels: withoutTools["github-copilot"],
    language: modelsOf("github-copilot", ({ sdk, model, options }) =>
      selectCopilotLanguageModel(sdk, model.api.id, options["endpoint"]),
    ),
  }),
  cloud.gitlab,
  through("google", "@ai-sdk/google"),
  cloud.googleVertexAnthropic,
  cloud.googleVertex,
  through("groq", "@ai-sdk/groq"),
  { id: "kilo", concerns: at("https://api.kilo.ai/api/gateway"), change: setHeaders(ownHeaders.kilo) },
  llmgateway,
  through("mistral", "@ai-sdk/mistral"),
  {
    id: "nvidia",
    concerns: at("https://integrate.api.nvidia.com/v1"),
    change: (provider) => {
      setHeaders(referrer)(provider)
      addHeaders({ "X-BILLING-INVOKE-ORIGIN": origin })(provider)
    },
  },
  // All that there is to know of this one comes with its login.
  { id: "tessaret" },
  cloud.snowflakeCortex,
  {
    id: "openai-compatible",
    client: ({ sdk, package: name, options }, packages) => {
      if (sdk || !name.includes(defaultPackage)) return undefined
      if (options["includeUsage"] !== false) options["includeUsage"] = true
      return makeClient(defaultPackage, options, packages)
    },
  },
  through("openai", "@ai-sdk/openai", { withoutModels: withoutTools.openai, language: responsesOf("openai") }),
  through("openrouter", "@openrouter/ai-sdk-provider", {
    change: setHeaders(ownHeaders.openrouter),
    withoutModels: withoutTools.openrouter,
  }),
  through("perplexity", "@ai-sdk/perplexity"),
  cloud.sapAICore,
  through("togetherai", "@ai-sdk/togetherai"),
  through("vercel", "@ai-sdk/vercel", { change: setHeaders(ownHeaders.vercel) }),
  through("venice", "venice-ai-sdk-provider"),
  through("xai", "@ai-sdk/xai", { language: responsesOf("xai") }),
  { id: "zenmux", concerns: at("https://zenmux.ai/api/v1"), change: addHeaders(ownHeaders.zenmux) },
  {
    id: "dynamic-provider",
    client: ({ sdk, package: name, options }, packages) => (sdk ? undefined : makeClient(name, options, packages)),
  },
]

export interface FromElsewhere {
  /** Logins, by the id of the plugin that they belong to. They run before it. */
  readonly logins?: Readonly<Record<string, ProviderPlugin["effect"]>>
  /** The client packages that the user's configuration names. No others are installed, except for those that we know. */
  readonly configuredPackages?: ReadonlySet<string>
}

export const providerPlugins = ({ logins = {}, configuredPackages = new Set() }: FromElsewhere = {}): ReadonlyArray<
  ProviderPlugin<Npm.Service>
> =>
  adaptations.map((adaptation) =>
    define<Npm.Service>({
      id: adaptation.id,
      effect: Effect.fnUntraced(function* (host) {
        const packages = { install: yield* installer, trusted: configuredPackages }
        yield* logins[adaptation.id]?.(host) ?? Effect.void
        yield* pluginOf(adaptation, packages).effect(host)
      }),
    }),
  )
