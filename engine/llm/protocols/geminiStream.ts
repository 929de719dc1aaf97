/** Reads the chunks of Google's Gemini. */
import { randomUUID } from "node:crypto"
import { Effect, Schema } from "effect"
import { type FinishReason, LLMEvent } from "../LLMEvent.ts"
import { own } from "../own.ts"
import { subtractTokens, totalTokens } from "../ProviderShared.ts"
import type { Step } from "../route/Protocol.ts"
import * as Lifecycle from "../stream/Lifecycle.ts"
import { reportedFailure } from "../stream/reportedFailure.ts"
import { Usage } from "../Usage.ts"

const maybe = <A>(schema: Schema.Codec<A, unknown>) => Schema.optional(Schema.NullOr(schema))
const text = maybe(Schema.String)
const count = Schema.optional(Schema.Finite)

const Part = Schema.Struct({
  text,
  thought: maybe(Schema.Boolean),
  thoughtSignature: text,
  functionCall: maybe(Schema.Struct({ id: text, name: Schema.String, args: Schema.optional(Schema.Unknown) })),
})
type Part = typeof Part.Type

const UsageRecord = Schema.Struct({
  cachedContentTokenCount: count,
  thoughtsTokenCount: count,
  promptTokenCount: count,
  candidatesTokenCount: count,
  totalTokenCount: count,
})

export const Event = Schema.Struct({
  candidates: maybe(
    Schema.Array(
      Schema.Struct({
        /** The last one often has no parts. */
        content: maybe(Schema.Struct({ parts: maybe(Schema.Array(Part)) })),
        finishReason: text,
      }),
    ),
  ),
  /** The prompt itself is refused, and no answer follows. */
  promptFeedback: maybe(Schema.Struct({ blockReason: text })),
  usageMetadata: maybe(UsageRecord),
  error: Schema.optional(Schema.Unknown),
})
export type Event = typeof Event.Type

export interface State {
  /** Makes the ids of this answer's calls unlike all others, where the provider gives none. */
  readonly answerId: string
  readonly nextToolCallId: number
  readonly lifecycle: Lifecycle.LifecycleState
  readonly usage?: Usage | undefined
  readonly finishReason?: string | undefined
  readonly reasoningSignature?: string | undefined
}

export const initial = (): State => ({
  answerId: randomUUID().slice(0, 8),
  nextToolCallId: 0,
  lifecycle: Lifecycle.initial(),
})

const filtered = ["IMAGE_SAFETY", "RECITATION", "SAFETY", "BLOCKLIST", "PROHIBITED_CONTENT", "SPII"]

const reasons: Readonly<Record<string, FinishReason>> = {
  STOP: "stop",
  MAX_TOKENS: "length",
  MALFORMED_FUNCTION_CALL: "error",
  ...Object.fromEntries(filtered.map((reason) => [reason, "content-filter"] as const)),
}

export const mapFinishReason = (reason: string, hasToolCalls: boolean): FinishReason =>
  reason === "STOP" && hasToolCalls ? "tool-calls" : (own(reasons, reason) ?? "unknown")

export const mapUsage = (usage: Event["usageMetadata"]): Usage | undefined => {
  if (!usage) return undefined
  const { promptTokenCount: input, candidatesTokenCount: said, thoughtsTokenCount: thought } = usage
  const output = said === undefined ? undefined : said + (thought ?? 0)
  return new Usage({
    inputTokens: input,
    outputTokens: output,
    nonCachedInputTokens: subtractTokens(input, usage.cachedContentTokenCount),
    cacheReadInputTokens: usage.cachedContentTokenCount,
    reasoningTokens: thought,
    totalTokens: totalTokens(input, output, usage.totalTokenCount),
    providerMetadata: { google: usage },
  })
}

const THOUGHTS = "reasoning-0"
const WORDS = "text-0"

const sealedBy = (thoughtSignature: string | null | undefined) =>
  thoughtSignature ? { google: { thoughtSignature } } : undefined

const endThoughts = ({ lifecycle, reasoningSignature }: State, events: Array<LLMEvent>) =>
  Lifecycle.reasoningEnd(lifecycle, events, THOUGHTS, sealedBy(reasoningSignature))

type Read = (state: State, part: Part, events: Array<LLMEvent>) => State

const readThought: Read = (state, { text: thought, thoughtSignature }, events) => {
  const signed = { ...state, reasoningSignature: thoughtSignature || state.reasoningSignature }
  if (!thought) return signed
  const metadata = sealedBy(thoughtSignature)
  return { ...signed, lifecycle: Lifecycle.reasoningDelta(state.lifecycle, events, THOUGHTS, thought, metadata) }
}

const readWords: Read = (state, { text: words, thoughtSignature }, events) => {
  const metadata = sealedBy(thoughtSignature)
  if (words) {
    return { ...state, lifecycle: Lifecycle.textDelta(endThoughts(state, events), events, WORDS, words, metadata) }
  }
  // The seal of an answer may come behind its last word.
  return metadata ? { ...state, lifecycle: Lifecycle.textEnd(state.lifecycle, events, WORDS, metadata) } : state
}

const readCall: Read = (state, { functionCall, thoughtSignature }, events) => {
  if (!functionCall) return state
  const { nextToolCallId, answerId } = state
  const providerMetadata = sealedBy(thoughtSignature)
  const lifecycle = Lifecycle.stepStart(endThoughts(state, events), events)
  events.push(
    LLMEvent.toolCall({
      id: functionCall.id || `tool_${answerId}_${nextToolCallId}`,
      name: functionCall.name,
      input: functionCall.args ?? {},
      ...(providerMetadata && { providerMetadata }),
    }),
  )
  return { ...state, lifecycle, nextToolCallId: nextToolCallId + 1 }
}

const readPart: Read = (state, part, events) => {
  if (part.functionCall) return readCall(state, part, events)
  return (part.thought ? readThought : readWords)(state, part, events)
}

export const step = (state: State, event: Event): Effect.Effect<Step<State>> => {
  if (event.error != null) return Effect.succeed([state, [reportedFailure(event.error)]])
  const events: Array<LLMEvent> = []
  const candidate = event.candidates?.[0]
  const told = (candidate?.content?.parts ?? []).reduce((known, part) => readPart(known, part, events), state)
  const blocked = event.promptFeedback?.blockReason ? "SAFETY" : undefined
  const finishReason = candidate?.finishReason ?? blocked ?? state.finishReason
  return Effect.succeed([{ ...told, finishReason, usage: mapUsage(event.usageMetadata) ?? state.usage }, events])
}

/** Counts come with every chunk, so only the provider's own reason tells that the answer is whole. */
export const finish = (state: State): ReadonlyArray<LLMEvent> => {
  const { finishReason, nextToolCallId, usage } = state
  if (!finishReason) return []
  const events: Array<LLMEvent> = []
  const reason = mapFinishReason(finishReason, nextToolCallId > 0)
  Lifecycle.finish(endThoughts(state, events), events, { reason, ...(usage && { usage }) })
  return events
}
