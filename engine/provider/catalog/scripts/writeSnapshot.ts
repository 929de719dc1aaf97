/**
 * Writes the copy of the catalogue that comes with the engine. Run it after the client packages were updated:
 *
 *     node engine/provider/catalog/scripts/writeSnapshot.ts
 */
import { anthropicModelCapabilities } from "@ai-sdk/anthropic"
import { googleModelCapabilities } from "@ai-sdk/google"
import { openaiModelCapabilities } from "@ai-sdk/openai"
import { writeFileSync } from "node:fs"
import { fileURLToPath } from "node:url"
import type { CataluxDocument, Model, Provider } from "../CataluxDocument.ts"
import { asCapabilities, type Capabilities, describe, listIn, tableIn, unionIn } from "./declaredModels.ts"
import { knownFacts } from "./knownFacts.ts"

/** One name for a model wherever it is served: without its maker, its revision and its dots. */
const nameOf = (id: string) =>
  id
    .replace(/^.*\//, "")
    .replace(/^(?:global|us|eu|apac|jp|au)\./, "")
    .replace(/^(?:anthropic|openai|google)\./, "")
    .replace(/@.*$/, "")
    .replace(/(?:-v\d+)?(?::\d+)?$/, "")
    .replaceAll(".", "-")

type Row = readonly [id: string, capabilities: Capabilities]

/** Neither withdrawn nor made for pictures, speech or guarding others: what can work for an agent. */
const isForAgents = (id: string, entry: string) =>
  !/\bdiscontinued: true/.test(entry) &&
  !/image|audio|guard|search|banana|fim|live|tts|batch|titan|claude-(?:v2|instant|2)/.test(id)

const rowsOf = (name: string, table: string, tell: (id: string, entry: string) => Capabilities): ReadonlyArray<Row> =>
  tableIn(name, table)
    .filter(([id, entry]) => isForAgents(id, entry))
    .map(([id, entry]): Row => [id, tell(id, entry)])
    .filter(([, { tool_call }]) => tool_call)

const budget: Capabilities = { reasoning: true, reasoning_options: [{ type: "budget_tokens", min: 1024 }] }

const anthropic = rowsOf("@ai-sdk/anthropic", "languageModelDefinitions", (id, entry) => {
  const told = anthropicModelCapabilities(id) ?? anthropicModelCapabilities(id.replace(/-\d{8}$/, ""))
  if (told) return asCapabilities(told.endpoints.messages.capabilities)
  // The package tells nothing of the older ones. They think within a budget, except for the oldest.
  const thinks = !id.startsWith("claude-3-haiku")
  return { ...describe(entry, { image: true }), ...(thinks && budget) }
})

const readsPictures = (id: string) => /^(?:gpt-4|gpt-5|o1|o3|o4)/.test(id) && id !== "o3-mini"

const openai = rowsOf("@ai-sdk/openai", "openaiModelDefinitions", (id, entry) => {
  const responses = openaiModelCapabilities(id)?.endpoints.responses
  if (responses?.operation === "language") return asCapabilities(responses.capabilities)
  return { ...describe(entry, { image: readsPictures(id) }), tool_call: entry.includes('"responses"') }
})

const google = rowsOf("@ai-sdk/google", "modelDefinitions", (id, entry) => {
  const endpoint = googleModelCapabilities(id)?.endpoints.generateContent
  if (endpoint?.operation !== "language") return { ...describe(entry), tool_call: entry.includes('"language"') }
  const { reasoning, ...others } = endpoint.capabilities
  // The package turns levels into budgets by itself, but only for those who don't set options.
  const hasLevels = !entry.includes('thinkingFormat: "budget"')
  return asCapabilities({ ...others, reasoning: { ...reasoning, efforts: hasLevels ? reasoning?.efforts : [] } })
})

const byName = new Map([...anthropic, ...openai, ...google].map(([id, capabilities]) => [nameOf(id), capabilities]))

/** Some call a first version by its major number alone. */
const toldOf = (id: string) => byName.get(nameOf(id)) ?? byName.get(`${nameOf(id)}-0`)

/** What the makers tell holds wherever their models are served. */
const served = (name: string, table: string) => rowsOf(name, table, (id, entry) => toldOf(id) ?? describe(entry))

/** Of the others, only the ids are known. */
const listed = (ids: ReadonlyArray<string>) =>
  ids.filter((id) => isForAgents(id, "")).map((id): Row => [id, toldOf(id) ?? { tool_call: true }])

const families: ReadonlyArray<readonly [RegExp, string]> = [
  [/^claude-(?:\d-)*([a-z]+)/, "claude-$1"],
  [/^gpt-[\d-]+o?-(mini|nano)\b/, "gpt-$1"],
  [/^gemini-[\d-]+flash-lite/, "gemini-flash-lite"],
  [/^gemini-[\d-]+flash/, "gemini-flash"],
  [/^gemini-[\d-]+pro/, "gemini-pro"],
]

const familyOf = (name: string) => {
  const found = families.map(([form, family]) => form.exec(name)?.[0].replace(form, family)).find(Boolean)
  return found && { family: found }
}

/** Some ids bear the day on which the model came out, and so tell it of the others of that name. */
const releaseDate = (id: string, ids: ReadonlyArray<string>) => {
  const dates = [id, ...ids.filter((other) => other.startsWith(`${id}-2`))]
    .map((name) => /-(20\d{2})-?(\d{2})-?(\d{2})(?:\D|$)/.exec(name))
    .flatMap((date) => (date ? [`${date[1]}-${date[2]}-${date[3]}`] : []))
  return dates[0] ? { release_date: dates[0] } : {}
}

const modelsOf = (rows: ReadonlyArray<Row>): Provider["models"] => {
  const ids = rows.map(([id]) => id)
  return Object.fromEntries(
    rows.map(([id, capabilities]): readonly [string, Model] => {
      const name = nameOf(id)
      return [id, { id, name: id, ...familyOf(name), ...releaseDate(id, ids), ...capabilities, ...knownFacts(name) }]
    }),
  )
}

interface Source extends Omit<Provider, "models"> {
  /** Just one variable: of several, nobody could tell which holds the key. */
  readonly env: readonly [string] | readonly []
  readonly rows: ReadonlyArray<Row>
}

/** They refuse earlier answers without the reasoning that led to them. */
const deepseek = ["deepseek-v4-pro", "deepseek-v4-flash", "deepseek-flash"].map((id): Row => [
  id,
  { tool_call: true, interleaved: "reasoning_content" },
])

/** The package lists many that can't call tools. */
const deepinfra = unionIn("@ai-sdk/deepinfra", "DeepInfraChatModelId").filter((id) =>
  /Llama-3\.[13]-\d+B|Llama-4|Qwen2\.5-72B|DeepSeek-V3/.test(id),
)

const openrouter = [
  ...["openai/gpt-5.2", "openai/gpt-5.2-pro", "openai/gpt-5", "openai/gpt-5-mini", "openai/gpt-5-nano"],
  ...["openai/gpt-4.1", "openai/o4-mini", "anthropic/claude-opus-4.1", "anthropic/claude-opus-4"],
  ...["anthropic/claude-sonnet-4.5", "anthropic/claude-sonnet-4", "anthropic/claude-haiku-4.5"],
  ...["google/gemini-3-pro-preview", "google/gemini-2.5-pro", "google/gemini-2.5-flash"],
]

const sources: ReadonlyArray<Source> = [
  { id: "anthropic", name: "Anthropic", env: ["ANTHROPIC_API_KEY"], npm: "@ai-sdk/anthropic", rows: anthropic },
  { id: "openai", name: "OpenAI", env: ["OPENAI_API_KEY"], npm: "@ai-sdk/openai", rows: openai },
  {
    id: "google",
    name: "Google",
    env: ["GOOGLE_GENERATIVE_AI_API_KEY"],
    npm: "@ai-sdk/google",
    rows: google,
  },
  {
    id: "azure",
    name: "Azure",
    env: ["AZURE_API_KEY"],
    npm: "@ai-sdk/azure",
    rows: openai,
  },
  {
    id: "amazon-bedrock",
    name: "Amazon Bedrock",
    env: ["AWS_BEARER_TOKEN_BEDROCK"],
    npm: "@ai-sdk/amazon-bedrock",
    rows: served("@ai-sdk/amazon-bedrock", "languageModelDefinitions"),
  },
  {
    id: "google-vertex",
    name: "Vertex",
    env: [],
    npm: "@ai-sdk/google-vertex",
    rows: served("@ai-sdk/google-vertex", "languageModelDefinitions"),
  },
  {
    id: "google-vertex-anthropic",
    name: "Vertex (Anthropic)",
    env: [],
    npm: "@ai-sdk/google-vertex/anthropic",
    rows: served("@ai-sdk/google-vertex", "anthropicModelDefinitions"),
  },
  {
    id: "xai",
    name: "xAI",
    env: ["XAI_API_KEY"],
    npm: "@ai-sdk/xai",
    rows: listed(unionIn("@ai-sdk/xai", "XaiResponsesModelId")),
  },
  {
    id: "mistral",
    name: "Mistral",
    env: ["MISTRAL_API_KEY"],
    npm: "@ai-sdk/mistral",
    rows: served("@ai-sdk/mistral", "languageModelDefinitions"),
  },
  {
    id: "deepseek",
    name: "DeepSeek",
    env: ["DEEPSEEK_API_KEY"],
    api: "https://api.deepseek.com",
    npm: "@ai-sdk/openai-compatible",
    rows: deepseek,
  },
  {
    id: "alibaba",
    name: "Alibaba",
    env: ["ALIBABA_API_KEY"],
    npm: "@ai-sdk/alibaba",
    rows: served("@ai-sdk/alibaba", "languageModelDefinitions"),
  },
  {
    id: "groq",
    name: "Groq",
    env: ["GROQ_API_KEY"],
    npm: "@ai-sdk/groq",
    rows: served("@ai-sdk/groq", "documentedLanguageModels"),
  },
  {
    id: "cerebras",
    name: "Cerebras",
    env: ["CEREBRAS_API_KEY"],
    npm: "@ai-sdk/cerebras",
    rows: listed(unionIn("@ai-sdk/cerebras", "CerebrasChatModelId")),
  },
  {
    id: "cohere",
    name: "Cohere",
    env: ["COHERE_API_KEY"],
    npm: "@ai-sdk/cohere",
    rows: served("@ai-sdk/cohere", "languageDefinitions"),
  },
  {
    id: "togetherai",
    name: "Together AI",
    env: ["TOGETHER_API_KEY"],
    npm: "@ai-sdk/togetherai",
    rows: listed(unionIn("@ai-sdk/togetherai", "TogetherAIChatModelId")),
  },
  {
    id: "deepinfra",
    name: "DeepInfra",
    env: ["DEEPINFRA_API_KEY"],
    npm: "@ai-sdk/deepinfra",
    rows: listed(deepinfra),
  },
  {
    id: "v0",
    name: "v0",
    env: ["VERCEL_API_KEY"],
    npm: "@ai-sdk/vercel",
    rows: listed(unionIn("@ai-sdk/vercel", "VercelChatModelId")),
  },
  {
    id: "openrouter",
    name: "OpenRouter",
    env: ["OPENROUTER_API_KEY"],
    npm: "@openrouter/ai-sdk-provider",
    rows: listed(openrouter),
  },
  {
    id: "vercel",
    name: "Vercel AI Gateway",
    env: ["AI_GATEWAY_API_KEY"],
    npm: "@ai-sdk/gateway",
    rows: listed(listIn("@ai-sdk/gateway", "language")),
  },
]

export const snapshot: CataluxDocument = Object.fromEntries(
  sources.map(({ rows, ...provider }) => [provider.id, { ...provider, models: modelsOf(rows) }]),
)

if (import.meta.main)
  writeFileSync(fileURLToPath(new URL("../snapshot.json", import.meta.url)), `${JSON.stringify(snapshot, null, 2)}\n`)
