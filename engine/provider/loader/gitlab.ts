import type { Client, ClientOptions, Language } from "../client/Client.ts"
import { onDemand } from "../client/clientPackages.ts"
import { type Install, loadKnown } from "../client/loadPackage.ts"
import { isPlainRecord } from "../deepMerge.ts"
import * as ModelV2 from "../ModelV2.ts"
import type * as ProviderV1 from "../ProviderV1.ts"
import * as ProviderV2 from "../ProviderV2.ts"
import { configuredOptions, credentialOf, firstOf, type Loader, textOf, userAgent } from "./Loader.ts"

const packageName = "gitlab-ai-provider"

const record = (value: unknown) => (isPlainRecord(value) ? value : {})

interface Discovered {
  readonly id: string
  readonly ref: string
  readonly name: string
  readonly context: number
  readonly output: number
}

const modelOf = ({ id, ref, name, context, output }: Discovered, url: string): ProviderV1.Model => ({
  id: ModelV2.ID.make(id),
  providerID: ProviderV2.ID.gitlab,
  api: { id, url, npm: packageName },
  name: `Agent Platform (${name})`,
  family: "",
  capabilities: {
    temperature: false,
    reasoning: true,
    attachment: true,
    toolcall: true,
    input: { text: true, audio: false, image: true, video: false, pdf: true },
    output: { text: true, audio: false, image: false, video: false, pdf: false },
    interleaved: false,
  },
  cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
  limit: { context, output },
  status: "active",
  options: { workflowRef: ref },
  headers: {},
  release_date: "",
  variants: {},
})

interface Account {
  readonly instanceUrl: string
  readonly headers: Readonly<Record<string, string>>
  readonly workingDirectory: string
}

type Discover = (
  config: { readonly instanceUrl: string; readonly getHeaders: () => Account["headers"] },
  options: { readonly workingDirectory: string },
) => Promise<{ readonly models: ReadonlyArray<Discovered> }>

const discover = async (install: Install, { instanceUrl, headers, workingDirectory }: Account) => {
  const { discoverWorkflowModels } = await loadKnown(install, packageName)
  const { models } = await (discoverWorkflowModels as Discover)(
    { instanceUrl, getHeaders: () => headers },
    { workingDirectory },
  )
  return Object.fromEntries(models.map((model) => [model.id, modelOf(model, instanceUrl)]))
}

export const chooseModel =
  (install: Install) =>
  async (client: Client, id: string, options: ClientOptions): Promise<Language> => {
    const { aiGatewayHeaders, featureFlags } = options
    if (!id.startsWith("duo-workflow-")) return client.agenticChat!(id, { aiGatewayHeaders, featureFlags })
    const { isWorkflowModel } = await loadKnown(install, packageName)
    const isKnown = (isWorkflowModel as (id: string) => boolean)(id)
    const workflowDefinition = textOf(options["workflowDefinition"])
    const model = client.workflowChat!(isKnown ? id : "duo-workflow", {
      featureFlags,
      ...(workflowDefinition && { workflowDefinition }),
    })
    const selectedModelRef = textOf(options["workflowRef"])
    return selectedModelRef ? Object.assign(model, { selectedModelRef }) : model
  }

/** What GitLab wants to know of its client, under what the user has configured. */
export const clientOptions = (configured: ClientOptions): ClientOptions => ({
  aiGatewayHeaders: {
    "User-Agent": userAgent(`${packageName}/${onDemand[packageName]}`),
    "anthropic-beta": "context-1m-2025-08-07",
    ...record(configured["aiGatewayHeaders"]),
  },
  featureFlags: {
    duo_agent_platform_agentic_chat: true,
    duo_agent_platform: true,
    ...record(configured["featureFlags"]),
  },
})

export const gitlab: Loader = (_, surroundings) => {
  const { credentials, env, install, directory } = surroundings
  const configured = configuredOptions(surroundings, "gitlab")
  const credential = credentialOf(credentials, "gitlab")
  const instanceUrl = firstOf(env, "GITLAB_INSTANCE_URL") ?? "https://gitlab.com"
  const headers: Account["headers"] | undefined =
    credential?.type === "oauth"
      ? { Authorization: `Bearer ${credential.access}` }
      : credential?.type === "api"
        ? { "PRIVATE-TOKEN": credential.key }
        : undefined
  const stored = credential?.type === "oauth" ? credential.access : credential?.type === "api" ? credential.key : ""
  const apiKey = stored || firstOf(env, "GITLAB_TOKEN")
  const options: ClientOptions = {
    instanceUrl,
    ...(apiKey && { apiKey }),
    ...clientOptions(configured),
  }
  return {
    autoload: Boolean(apiKey),
    options,
    getModel: chooseModel(install),
    discoverModels: async () =>
      headers ? discover(install, { instanceUrl, headers, workingDirectory: directory }) : {},
  }
}
