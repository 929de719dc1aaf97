/** Puts together tool calls whose arguments arrive in pieces. Each has the key by which its provider tells them apart. */
import type { ProviderMetadata } from "../Content.ts"
import { LLMError } from "../LLMError.ts"
import { LLMEvent } from "../LLMEvent.ts"
import { own } from "../own.ts"
import { eventError } from "../protocolErrors.ts"
import { mendedJson } from "./mendedJson.ts"

export type ToolKey = string | number

export interface PendingTool {
  readonly id: string
  readonly name: string
  /** The text of the arguments so far. */
  readonly input: string
  readonly providerExecuted?: boolean | undefined
  readonly providerMetadata?: ProviderMetadata | undefined
}

export type PendingTools = Readonly<Record<ToolKey, PendingTool>>

export interface Appended {
  readonly tools: PendingTools
  readonly tool: PendingTool
  readonly events: ReadonlyArray<LLMEvent>
}

export interface Finished {
  readonly tools: PendingTools
  /** Absent if no call was pending there. */
  readonly events: ReadonlyArray<LLMEvent> | undefined
}

export const empty = (): PendingTools => ({})

export const isError = (result: Appended | LLMError): result is LLMError => result instanceof LLMError

const identity = ({ id, name, providerMetadata }: PendingTool) => ({
  id,
  name,
  ...(providerMetadata && { providerMetadata }),
})

export const start = (
  tools: PendingTools,
  key: ToolKey,
  tool: Omit<PendingTool, "input"> & { readonly input?: string | undefined },
): PendingTools => ({ ...tools, [key]: { ...tool, input: tool.input ?? "" } })

/** Listeners refuse a piece of a call that they haven't seen begin. */
export const appendTool = (tools: PendingTools, key: ToolKey, tool: PendingTool, delta: string): Appended => {
  const events = [
    ...(Object.hasOwn(tools, key) ? [] : [LLMEvent.toolInputStart(identity(tool))]),
    ...(delta === "" ? [] : [LLMEvent.toolInputDelta({ id: tool.id, name: tool.name, text: delta })]),
  ]
  return { tools: { ...tools, [key]: tool }, tool, events }
}

export interface ToolDelta {
  readonly id?: string | undefined
  readonly name?: string | undefined
  readonly text: string
}

/** For providers that name a call with its first piece. */
export const appendOrStart = (
  route: string,
  tools: PendingTools,
  key: ToolKey,
  delta: ToolDelta,
  missing: string,
): Appended | LLMError => {
  const current = own(tools, String(key))
  const id = delta.id ?? current?.id
  const name = delta.name ?? current?.name
  if (!id || !name) return eventError(route, missing)
  if (current && delta.text === "" && current.id === id && current.name === name) {
    return { tools, tool: current, events: [] }
  }
  return appendTool(tools, key, { ...current, id, name, input: (current?.input ?? "") + delta.text }, delta.text)
}

/** For providers that say when a call begins. */
export const appendExisting = (
  route: string,
  tools: PendingTools,
  key: ToolKey,
  text: string,
  missing: string,
): Appended | LLMError => {
  const tool = own(tools, String(key))
  if (!tool) return eventError(route, missing)
  if (text === "") return { tools, tool, events: [] }
  return appendTool(tools, key, { ...tool, input: tool.input + text }, text)
}

/** What can't be read goes to the tool as it stands: the model is told there what was wrong, and writes it again. */
const readInput = (text: string): unknown => {
  if (text.trim() === "") return {}
  try {
    return JSON.parse(text)
  } catch {
    const mended = mendedJson(text)
    return mended === undefined ? text : JSON.parse(mended)
  }
}

const finishTool = (tool: PendingTool): ReadonlyArray<LLMEvent> => [
  LLMEvent.toolInputEnd(identity(tool)),
  LLMEvent.toolCall({
    ...identity(tool),
    input: readInput(tool.input),
    ...(tool.providerExecuted !== undefined && { providerExecuted: tool.providerExecuted }),
  }),
]

const without = (tools: PendingTools, key: ToolKey): PendingTools =>
  Object.fromEntries(Object.entries(tools).filter(([other]) => other !== String(key)))

export const finish = (tools: PendingTools, key: ToolKey): Finished => {
  const tool = own(tools, String(key))
  return tool ? { tools: without(tools, key), events: finishTool(tool) } : { tools, events: undefined }
}

/** With the arguments as the provider repeats them in the end. */
export const finishWithInput = (tools: PendingTools, key: ToolKey, input: string): Finished => {
  const tool = own(tools, String(key))
  return finish(tool ? { ...tools, [key]: { ...tool, input } } : tools, key)
}

/** In the order of their keys, as the provider counts them. */
export const finishAll = (tools: PendingTools): Finished => ({
  tools: empty(),
  events: Object.values(tools).flatMap(finishTool),
})
