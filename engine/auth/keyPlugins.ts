/** Providers whose addresses hold a name of the user's own. It is asked for with the key, unless the environment knows it. */
import type { ServerPlugin } from "../plugin/PluginHooks.ts"
import type * as ProviderV1 from "../provider/ProviderV1.ts"

interface Question {
  readonly key: string
  readonly message: string
  readonly placeholder: string
  readonly variable: string
}

const account: Question = {
  key: "accountId",
  message: "Enter your Cloudflare Account ID",
  placeholder: "e.g. 1234567890abcdef1234567890abcdef",
  variable: "CLOUDFLARE_ACCOUNT_ID",
}

const gateway: Question = {
  key: "gatewayId",
  message: "Enter your Cloudflare AI Gateway ID",
  placeholder: "e.g. my-gateway",
  variable: "CLOUDFLARE_GATEWAY_ID",
}

const resource: Question = {
  key: "resourceName",
  message: "Enter Azure Resource Name",
  placeholder: "e.g. my-models",
  variable: "AZURE_RESOURCE_NAME",
}

const keyFor = (provider: string, label: string, ...questions: ReadonlyArray<Question>) => {
  const open = questions.filter(({ variable }) => !process.env[variable])
  const prompts = open.map(({ key, message, placeholder }) => ({ type: "text", key, message, placeholder }) as const)
  return { provider, methods: [{ type: "api" as const, label, prompts }] }
}

export const CloudflareWorkersAuthPlugin: ServerPlugin = () => ({
  auth: keyFor("cloudflare-workers-ai", "API key", account),
})

export const CloudflareAIGatewayAuthPlugin: ServerPlugin = () => ({
  auth: keyFor("cloudflare-ai-gateway", "Gateway API token", account, gateway),
  "chat.params": ({ model }, output) => {
    const { providerID, api, capabilities } = model as ProviderV1.Model
    const isOpenAI = providerID === "cloudflare-ai-gateway" && api.id.toLowerCase().startsWith("openai/")
    if (isOpenAI && capabilities.reasoning) output.maxOutputTokens = undefined
  },
})

export const AzureAuthPlugin: ServerPlugin = () => ({ auth: keyFor("azure", "API key", resource) })
