/** Turns the stream of the model SDK into the events of this library. */
import { InvalidResponseDataError, type TextStreamPart, type ToolSet } from "ai"
import { Effect } from "effect"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import type { ProviderMetadata } from "./Content.ts"
import { FinishReason, LLMEvent } from "./LLMEvent.ts"
import { isRecord } from "./Options.ts"
import { ToolResultValue } from "./ToolOutput.ts"

type Part = TextStreamPart<ToolSet>
type PartOf<Type extends Part["type"]> = Extract<Part, { readonly type: Type }>

/** What the parts of one stream don't repeat. A stream changes its own. */
export interface AdapterState {
  step: number
  toolNames: Map<string, string>
  currentTextID: string | undefined
  currentReasoningID: string | undefined
  /** What the step costs at GitHub Copilot, read from a raw chunk. */
  copilotTotalNanoAiu: number | undefined
}

export const adapterState = (): AdapterState => ({
  step: 0,
  toolNames: new Map(),
  currentTextID: undefined,
  currentReasoningID: undefined,
  copilotTotalNanoAiu: undefined,
})

const recordIn = (value: unknown, key: string) => {
  const inner = isRecord(value) ? value[key] : undefined
  return isRecord(inner) ? inner : {}
}

const usageOf = (usage: unknown) => {
  if (!isRecord(usage)) return undefined
  const input = recordIn(usage, "inputTokenDetails")
  const output = recordIn(usage, "outputTokenDetails")
  const counts = {
    inputTokens: usage["inputTokens"],
    outputTokens: usage["outputTokens"],
    totalTokens: usage["totalTokens"],
    reasoningTokens: output["reasoningTokens"] ?? usage["reasoningTokens"],
    cacheReadInputTokens: input["cacheReadTokens"] ?? usage["cachedInputTokens"],
    cacheWriteInputTokens: input["cacheWriteTokens"],
  }
  const known = Object.entries(counts).filter(([, count]) => Number.isFinite(count))
  return known.length > 0 ? Object.fromEntries(known) : undefined
}

const metadataOf = (part: object): { readonly providerMetadata?: ProviderMetadata } => {
  const given = "providerMetadata" in part && isRecord(part.providerMetadata) ? part.providerMetadata : {}
  const usable = Object.entries(given).filter((entry): entry is [string, ProviderMetadata[string]] =>
    isRecord(entry[1]),
  )
  return usable.length > 0 ? { providerMetadata: Object.fromEntries(usable) } : {}
}

const executedBy = ({ providerExecuted }: { readonly providerExecuted?: boolean | undefined }) =>
  providerExecuted === undefined ? {} : { providerExecuted }

const isFinishReason = (reason: string): reason is FinishReason =>
  (FinishReason.literals as ReadonlyArray<string>).includes(reason)

const finishReasonOf = (reason: string): FinishReason => (isFinishReason(reason) ? reason : "unknown")

const endingOf = (finishReason: string, usage: unknown) => {
  const counts = usageOf(usage)
  return { reason: finishReasonOf(finishReason), ...(counts && { usage: counts }) }
}

const copilotTotalIn = (chunk: unknown): number | undefined => {
  const usage = isRecord(chunk) && isRecord(chunk["copilot_usage"]) ? chunk["copilot_usage"] : undefined
  const total = (usage ?? recordIn(recordIn(chunk, "response"), "copilot_usage"))["total_nano_aiu"]
  return typeof total === "number" && Number.isFinite(total) && total >= 0 ? total : undefined
}

const withCopilotTotal = (part: PartOf<"finish-step">, totalNanoAiu: number | undefined) => {
  const { providerMetadata = {} } = metadataOf(part)
  if (totalNanoAiu === undefined) return metadataOf(part)
  return { providerMetadata: { ...providerMetadata, copilot: { ...providerMetadata["copilot"], totalNanoAiu } } }
}

const forgetTool = (state: AdapterState, id: string) => {
  const name = state.toolNames.get(id)
  state.toolNames.delete(id)
  return name
}

/** Adapters may leave out the id of a block that is open. */
const textID = (state: AdapterState, id: string | undefined) => id ?? state.currentTextID ?? "text"
const reasoningID = (state: AdapterState, id: string | undefined) => id ?? state.currentReasoningID ?? "reasoning"

type Converters = {
  readonly [Type in Part["type"]]?: (state: AdapterState, part: PartOf<Type>) => LLMEvent | undefined
}

/** Parts that are not listed hold nothing that anybody waits for. */
const converters: Converters = {
  "start-step": ({ step }) => LLMEvent.stepStart({ index: step }),
  "finish-step": (state, part) => {
    const index = state.step++
    const total = state.copilotTotalNanoAiu
    state.copilotTotalNanoAiu = undefined
    return LLMEvent.stepFinish({ index, ...endingOf(part.finishReason, part.usage), ...withCopilotTotal(part, total) })
  },
  finish: (state, part) => {
    Object.assign(state, adapterState())
    return LLMEvent.finish({ ...endingOf(part.finishReason, part.totalUsage), ...metadataOf(part) })
  },
  raw: (state, { rawValue }) => {
    state.copilotTotalNanoAiu = copilotTotalIn(rawValue) ?? state.copilotTotalNanoAiu
    return undefined
  },

  "text-start": (state, part) => {
    state.currentTextID = textID(state, part.id)
    return LLMEvent.textStart({ id: state.currentTextID, ...metadataOf(part) })
  },
  "text-delta": (state, part) =>
    LLMEvent.textDelta({ id: textID(state, part.id), text: part.text, ...metadataOf(part) }),
  "text-end": (state, part) => {
    const id = textID(state, part.id)
    state.currentTextID = undefined
    return LLMEvent.textEnd({ id, ...metadataOf(part) })
  },
  "reasoning-start": (state, part) => {
    state.currentReasoningID = reasoningID(state, part.id)
    return LLMEvent.reasoningStart({ id: state.currentReasoningID, ...metadataOf(part) })
  },
  "reasoning-delta": (state, part) =>
    LLMEvent.reasoningDelta({ id: reasoningID(state, part.id), text: part.text, ...metadataOf(part) }),
  "reasoning-end": (state, part) => {
    const id = reasoningID(state, part.id)
    state.currentReasoningID = undefined
    return LLMEvent.reasoningEnd({ id, ...metadataOf(part) })
  },

  "tool-input-start": (state, part) => {
    state.toolNames.set(part.id, part.toolName)
    return LLMEvent.toolInputStart({ id: part.id, name: part.toolName, ...metadataOf(part) })
  },
  "tool-input-delta": ({ toolNames }, { id, delta }) =>
    LLMEvent.toolInputDelta({ id, name: toolNames.get(id) ?? "unknown", text: delta ?? "" }),
  "tool-input-end": ({ toolNames }, part) =>
    LLMEvent.toolInputEnd({ id: part.id, name: toolNames.get(part.id) ?? "unknown", ...metadataOf(part) }),
  "tool-call": (state, part) => {
    const { toolCallId: id, toolName: name, input } = part
    state.toolNames.set(id, name)
    return LLMEvent.toolCall({ id, name, input, ...executedBy(part), ...metadataOf(part) })
  },
  "tool-result": (state, part) => {
    const id = part.toolCallId
    const name = forgetTool(state, id) ?? "unknown"
    const result = ToolResultValue.make(part.output)
    return LLMEvent.toolResult({ id, name, result, ...executedBy(part), ...metadataOf(part) })
  },
  "tool-error": (state, part) => {
    const { toolCallId: id, toolName, error } = part
    const name = forgetTool(state, id) ?? toolName ?? "unknown"
    return LLMEvent.toolError({ id, name, message: errorMessage(error), error, ...metadataOf(part) })
  },
}

/** The connection closed in order, but the provider never said that the answer is complete. */
const isCutShort = (part: Part) => part.type === "finish-step" && part.finishReason === "interrupted"

const cutShort = () =>
  new InvalidResponseDataError({ data: undefined, message: "Response stream ended without a finish reason." })

/** Fails with the error that a part reports, as it stands. */
export const toLLMEvents = (state: AdapterState, part: Part): Effect.Effect<ReadonlyArray<LLMEvent>, unknown> => {
  if (part.type === "error") return Effect.fail(part.error)
  if (isCutShort(part)) return Effect.fail(cutShort())
  const convert = converters[part.type] as ((state: AdapterState, part: Part) => LLMEvent | undefined) | undefined
  const event = convert?.(state, part)
  return Effect.succeed(event ? [event] : [])
}
