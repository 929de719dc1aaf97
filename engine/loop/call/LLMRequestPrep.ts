/** Makes a request of what the loop asks: system texts, options, headers and tools, as the provider wants them. */
import type { ModelMessage, Tool, ToolSet } from "ai"
import { jsonSchema } from "ai"
import { Effect } from "effect"
import type * as Auth from "../../foundation/credential/Auth.ts"
import type { Interface as RuntimeFlags } from "../../foundation/environment/RuntimeFlags.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import { InstallationVersion } from "../../foundation/environment/InstallationVersion.ts"
import { disabled, merge } from "../../permission/PermissionRule.ts"
import type * as Plugin from "../../plugin/Plugin.ts"
import { deepMerge } from "../../provider/deepMerge.ts"
import type * as ProviderV1 from "../../provider/ProviderV1.ts"
import * as Prompt from "../../prompt/prompts.ts"
import * as ProviderTransform from "../../provider/transform/ProviderTransform.ts"
import { INVALID_TOOL } from "./repairToolCall.ts"
import { shortToolName } from "./shortToolName.ts"
import type { StreamInput } from "./StreamInput.ts"

export const USER_AGENT = `tessaret/${InstallationVersion}`

export interface Input extends StreamInput {
  readonly provider: ProviderV1.Info
  readonly auth: Auth.Info | undefined
  readonly plugin: Plugin.Interface
  readonly flags: Pick<RuntimeFlags, "outputTokenMax" | "client">
  /** The provider runs the agent and asks for tools. */
  readonly isWorkflow: boolean
}

type Options = Readonly<Record<string, unknown>>

export interface Prepared {
  readonly system: ReadonlyArray<string>
  readonly messages: ReadonlyArray<ModelMessage>
  /** By name, so that providers find the same request in their caches. */
  readonly tools: ToolSet
  readonly params: Plugin.HookPoints["chat.params"]["output"]
  readonly messageTransformOptions: Options
  readonly headers: Readonly<Record<string, string>>
}

const isOneOf = (model: ProviderV1.Model, ...packages: ReadonlyArray<string>) => packages.includes(model.api.npm)

/** Requests to OpenAI by a user's subscription carry the system prompt among the options. */
const isSubscription = ({ provider, auth }: Input) => provider.id === "openai" && auth?.type === "oauth"

/** Providers cache a request's beginning, so what plugins add stays apart from it. */
const systemTexts = Effect.fnUntraced(function* ({ agent, model, system, user, sessionID, plugin }: Input) {
  const own = agent.prompt ? [agent.prompt] : Prompt.provider(model)
  const texts = [...own, ...system, user.system ?? ""]
  const header = texts.filter((text) => text !== "").join("\n")
  const output = { system: [header] }
  yield* plugin.trigger("experimental.chat.system.transform", { sessionID, model }, output)
  const [first, ...added] = output.system
  return added.length > 1 && first === header ? [header, added.join("\n")] : output.system
})

const variantOptions = ({ model, user, small }: Input): Options =>
  (small || !user.model.variant ? undefined : model.variants?.[user.model.variant]) ?? {}

const mergedOptions = (input: Input, system: ReadonlyArray<string>): Record<string, unknown> => {
  const { model, agent, provider, sessionID, small } = input
  const base = small
    ? ProviderTransform.smallOptions(model)
    : ProviderTransform.options({ model, sessionID, providerOptions: provider.options })
  const merged = [model.options, agent.options, variantOptions(input)].reduce<Record<string, unknown>>(
    (earlier, later) => deepMerge(earlier, later),
    { ...base },
  )
  const isCompletion = [provider.options, model.options, merged].some((options) => options["useCompletionUrls"])
  if (isOneOf(model, "@ai-sdk/azure") && isCompletion) {
    delete merged["reasoningSummary"]
    delete merged["include"]
  }
  return isSubscription(input) ? { ...merged, instructions: system.join("\n") } : merged
}

/** Some providers refuse a conversation with tool calls when the request itself names no tool. */
const placeholder: Tool = {
  description: "Do not call this tool. It exists only for API compatibility and must never be invoked.",
  inputSchema: jsonSchema({ type: "object", properties: { reason: { type: "string", description: "Unused" } } }),
  execute: async () => ({ output: "", title: "", metadata: {} }),
}

export const hasToolCalls = (messages: ReadonlyArray<ModelMessage>): boolean =>
  messages.some(
    ({ content }) =>
      Array.isArray(content) && content.some(({ type }) => type === "tool-call" || type === "tool-result"),
  )

const offeredTools = ({ tools, agent, permission = [], user, model, messages }: Input): ToolSet => {
  const forbidden = disabled(Object.keys(tools), merge(agent.permission, permission))
  const isLoose = isOneOf(model, "@ai-sdk/openai", "@ai-sdk/azure", "@ai-sdk/amazon-bedrock/mantle")
  // Rules speak of whole names. Whatever else is off, a model has to read what was wrong with its call.
  const isOn = (name: string) => name === INVALID_TOOL || (user.tools?.[name] !== false && !forbidden.has(name))
  const kept = Object.entries(tools)
    .filter(([name]) => isOn(name))
    .map(([name, tool]): [string, Tool] => [shortToolName(name), (isLoose ? { ...tool, strict: false } : tool) as Tool])
    .toSorted(([one], [other]) => one.localeCompare(other))
  const needsPlaceholder =
    kept.every(([name]) => name === INVALID_TOOL) &&
    model.providerID.includes("github-copilot") &&
    hasToolCalls(messages)
  return needsPlaceholder ? { _noop: placeholder } : Object.fromEntries(kept)
}

const identification = Effect.fnUntraced(function* ({ model, sessionID, parentSessionID, user, flags }: Input) {
  if (!model.providerID.startsWith("tessaret")) {
    return {
      "x-session-affinity": sessionID,
      "X-Session-Id": sessionID,
      ...(parentSessionID !== undefined && { "x-parent-session-id": parentSessionID }),
      "User-Agent": USER_AGENT,
    }
  }
  const { project } = yield* InstanceState.context
  return {
    ...(project.id && { "x-tessaret-project": project.id }),
    "x-tessaret-session": sessionID,
    "x-tessaret-request": user.id,
    "x-tessaret-client": flags.client,
    "User-Agent": USER_AGENT,
  }
})

export const prepare = Effect.fn("LLMRequestPrep.prepare")(function* (input: Input) {
  const { sessionID, agent, model, provider, user, plugin, flags } = input
  const system = yield* systemTexts(input)
  const options = mergedOptions(input, system)
  const request = { sessionID, agent: agent.name, model, provider, message: user }
  const params = yield* plugin.trigger("chat.params", request, {
    temperature: model.capabilities.temperature
      ? (agent.temperature ?? ProviderTransform.temperature(model))
      : undefined,
    topP: agent.topP ?? ProviderTransform.topP(model),
    topK: ProviderTransform.topK(model),
    maxOutputTokens: ProviderTransform.maxOutputTokens(model, flags.outputTokenMax),
    options,
  })
  const { headers } = yield* plugin.trigger("chat.headers", request, { headers: {} as Record<string, string> })
  const isElsewhere = isSubscription(input) || input.isWorkflow
  const prepared: Prepared = {
    system,
    messages: [
      ...(isElsewhere ? [] : system.map((content) => ({ role: "system" as const, content }))),
      ...input.messages,
    ],
    tools: offeredTools(input),
    params,
    messageTransformOptions: options,
    headers: { ...(yield* identification(input)), ...model.headers, ...headers },
  }
  return prepared
})
