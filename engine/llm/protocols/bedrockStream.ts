/** Reads the events of Amazon Bedrock's Converse. */
import { Effect, Schema } from "effect"
import { isContextOverflow } from "../isContextOverflow.ts"
import type { LLMError } from "../LLMError.ts"
import { type FinishReason, LLMEvent } from "../LLMEvent.ts"
import { isRecord, type JsonObject } from "../Options.ts"
import { own } from "../own.ts"
import { sumTokens, totalTokens } from "../ProviderShared.ts"
import type { Step } from "../route/Protocol.ts"
import * as Lifecycle from "../stream/Lifecycle.ts"
import * as ToolStream from "../stream/ToolStream.ts"
import { Usage } from "../Usage.ts"
import { LABEL } from "./BedrockMedia.ts"

export const ADAPTER_ID = "bedrock-converse"

const text = Schema.optional(Schema.String)
const count = Schema.optional(Schema.Finite)
/**
 * Required, unlike most members: tools, signatures and ids are all found again by it.
 */
const contentBlockIndex = Schema.Finite

const UsageRecord = Schema.Struct({
  inputTokens: count,
  outputTokens: count,
  totalTokens: count,
  cacheReadInputTokens: count,
  cacheWriteInputTokens: count,
})

/**
 * `input` is a piece of JSON text, not a value; it can be read only once the pieces are joined.
 */
const Delta = Schema.Struct({
  text,
  toolUse: Schema.optional(Schema.Struct({ input: text })),
  reasoningContent: Schema.optional(Schema.Struct({ text, signature: text, redactedContent: text })),
})

/**
 * Kept apart from `Event` so that `Read` can take the names of the known members from it; the
 * event itself admits any others too.
 */
const members = {
  contentBlockStart: Schema.optional(
    Schema.Struct({
      contentBlockIndex,
      start: Schema.optional(
        Schema.Struct({ toolUse: Schema.optional(Schema.Struct({ toolUseId: Schema.String, name: Schema.String })) }),
      ),
    }),
  ),
  contentBlockDelta: Schema.optional(Schema.Struct({ contentBlockIndex, delta: Schema.optional(Delta) })),
  contentBlockStop: Schema.optional(Schema.Struct({ contentBlockIndex })),
  messageStop: Schema.optional(Schema.Struct({ stopReason: Schema.String })),
  metadata: Schema.optional(Schema.Struct({ usage: Schema.optional(UsageRecord) })),
}

/** One member each. Failures bear names of their own: "throttlingException". */
export const Event = Schema.StructWithRest(Schema.Struct(members), [Schema.Record(Schema.String, Schema.Unknown)])
export type Event = typeof Event.Type

export interface State {
  readonly tools: ToolStream.PendingTools
  readonly lifecycle: Lifecycle.LifecycleState
  /**
   * Set once a call is complete and not taken back; `onHalt` needs it to settle the reason.
   */
  readonly hasToolCalls: boolean
  /**
   * A signature comes in a delta but is told with the end of its block, so it waits here under the
   * block's index.
   */
  readonly reasoningSignatures: ReadonlyMap<number, string>
  readonly finishReason?: FinishReason | undefined
  readonly usage?: Usage | undefined
}

export const initial = (): State => ({
  tools: ToolStream.empty(),
  lifecycle: Lifecycle.initial(),
  hasToolCalls: false,
  reasoningSignatures: new Map(),
})

const reasons: Readonly<Record<string, FinishReason>> = {
  end_turn: "stop",
  stop_sequence: "stop",
  max_tokens: "length",
  model_context_window_exceeded: "length",
  tool_use: "tool-calls",
  content_filtered: "content-filter",
  guardrail_intervened: "content-filter",
}

export const mapFinishReason = (reason: string): FinishReason => own(reasons, reason) ?? "unknown"

/** What comes from the cache or goes there is counted apart. */
export const mapUsage = (usage: typeof UsageRecord.Type | undefined): Usage | undefined => {
  // No report gives undefined, not a Usage full of zeros.
  if (!usage) return undefined
  const { inputTokens: nonCachedInputTokens, outputTokens, cacheReadInputTokens, cacheWriteInputTokens } = usage
  // Bedrock's `inputTokens` leave out the cache: 20 new, 100 read and 30 written make an input of
  // 150.
  const inputTokens = sumTokens(nonCachedInputTokens, cacheReadInputTokens, cacheWriteInputTokens)
  return new Usage({
    inputTokens,
    outputTokens,
    nonCachedInputTokens,
    cacheReadInputTokens,
    cacheWriteInputTokens,
    totalTokens: totalTokens(inputTokens, outputTokens, usage.totalTokens),
    providerMetadata: { bedrock: usage },
  })
}

const textId = (index: number) => `text-${index}`
const thoughtId = (index: number) => `reasoning-${index}`

type Read<Member extends keyof typeof members> = (
  state: State,
  member: NonNullable<Event[Member]>,
  events: Array<LLMEvent>,
) => State | LLMError

const openTool: Read<"contentBlockStart"> = (state, { contentBlockIndex: index, start }, events) => {
  // A start without a call changes nothing: text and thoughts begin with their first delta.
  if (!start?.toolUse) return state
  const { toolUseId: id, name } = start.toolUse
  const lifecycle = Lifecycle.stepStart(state.lifecycle, events)
  events.push(LLMEvent.toolInputStart({ id, name }))
  return { ...state, lifecycle, tools: ToolStream.start(state.tools, index, { id, name }) }
}

const readThought = (
  state: State,
  index: number,
  { text: thought, signature, redactedContent }: NonNullable<(typeof Delta.Type)["reasoningContent"]>,
  events: Array<LLMEvent>,
): State => {
  const { reasoningSignatures: known } = state
  // Copied, not set in place, because the earlier state holds the same map. A second signature for
  // an index replaces the first.
  const reasoningSignatures = signature ? new Map(known).set(index, signature) : known
  const id = thoughtId(index)
  // The provider keeps such thoughts to itself, and wants them back.
  const sealed = redactedContent ? { bedrock: { redactedContent } } : undefined
  const opened = sealed ? Lifecycle.reasoningStart(state.lifecycle, events, id, sealed) : state.lifecycle
  // A delta with nothing but a signature changes the map alone and tells no event.
  const lifecycle = thought ? Lifecycle.reasoningDelta(opened, events, id, thought) : opened
  return { ...state, reasoningSignatures, lifecycle }
}

const MISSING = `${LABEL} tool delta is missing its tool call`

const readDelta: Read<"contentBlockDelta"> = (state, { contentBlockIndex: index, delta = {} }, events) => {
  if (delta.text)
    return { ...state, lifecycle: Lifecycle.textDelta(state.lifecycle, events, textId(index), delta.text) }
  if (delta.reasoningContent) return readThought(state, index, delta.reasoningContent, events)
  if (!delta.toolUse) return state
  // A piece without input counts as empty text. A piece for an index where no call was opened
  // gives an error, and the step fails with it.
  const appended = ToolStream.appendExisting(ADAPTER_ID, state.tools, index, delta.toolUse.input ?? "", MISSING)
  if (ToolStream.isError(appended)) return appended
  // A step begins only if there is something to tell in it, and then ahead of those events.
  const lifecycle = appended.events.length > 0 ? Lifecycle.stepStart(state.lifecycle, events) : state.lifecycle
  events.push(...appended.events)
  return { ...state, lifecycle, tools: appended.tools }
}

const closeBlock: Read<"contentBlockStop"> = (state, { contentBlockIndex: index }, events) => {
  // The event does not say what it closes. The calls are asked first; if they have no events for
  // this index, the text and the thought are ended, each under its own id.
  const finished = ToolStream.finish(state.tools, index)
  if (finished.events) {
    const lifecycle = Lifecycle.stepStart(state.lifecycle, events)
    events.push(...finished.events)
    return { ...state, lifecycle, tools: finished.tools, hasToolCalls: true }
  }
  const signature = state.reasoningSignatures.get(index)
  const withoutText = Lifecycle.textEnd(state.lifecycle, events, textId(index))
  const metadata = signature ? { bedrock: { signature } } : undefined
  return { ...state, lifecycle: Lifecycle.reasoningEnd(withoutText, events, thoughtId(index), metadata) }
}

/**
 * They differ from the other passing ones only in the wording used when the failure brings no
 * message of its own.
 */
const brokenStreams = ["internalServerException", "modelStreamErrorException", "serviceUnavailableException"]

/** They may be gone when somebody asks again. */
const passing = [...brokenStreams, "throttlingException", "modelTimeoutException"]

/**
 * Goes by the ending of the name, so an exception that is not listed above is still reported, only
 * as not retryable. An empty throttlingException gets the usual "error" text and `retryable` true;
 * an empty accessDeniedException gets the same text and false.
 */
const failureIn = (event: JsonObject): LLMEvent | undefined => {
  const [name, failure] = Object.entries(event).find(([member]) => member.endsWith("Exception")) ?? []
  if (name === undefined) return undefined
  const told = isRecord(failure) ? failure["message"] : undefined
  const usual = `${LABEL} ${brokenStreams.includes(name) ? "stream error" : "error"}`
  const message = typeof told === "string" && told ? told : usual
  // A validation failure can mean many things, so its message has to show whether the conversation
  // was too long.
  const isTooLong = name === "validationException" && isContextOverflow(message)
  return LLMEvent.providerError({
    message,
    ...(isTooLong && { classification: "context-overflow" as const }),
    retryable: passing.includes(name),
  })
}

/**
 * The first known member found decides, as an event bears one. Failures are looked for last, and
 * any other member leaves the state as it was.
 */
const read = (state: State, event: Event, events: Array<LLMEvent>): State | LLMError => {
  if (event.contentBlockStart) return openTool(state, event.contentBlockStart, events)
  if (event.contentBlockDelta) return readDelta(state, event.contentBlockDelta, events)
  if (event.contentBlockStop) return closeBlock(state, event.contentBlockStop, events)
  if (event.messageStop) return { ...state, finishReason: mapFinishReason(event.messageStop.stopReason) }
  // The counts come in one go and replace any earlier ones, with no merging.
  if (event.metadata) return { ...state, usage: mapUsage(event.metadata.usage) }
  const failure = failureIn(event)
  // A reported failure is told as an event, and the step still succeeds.
  if (failure) events.push(failure)
  return state
}

export const step = (state: State, event: Event): Effect.Effect<Step<State>, LLMError> => {
  const events: Array<LLMEvent> = []
  const next = read(state, event, events)
  // Tells the two apart by `tools`: a state has to keep that member. Events gathered before an
  // error are dropped.
  return "tools" in next ? Effect.succeed([next, events]) : Effect.fail(next)
}

/** The counts come last. Without a reason to end before them, the answer broke off. */
export const onHalt = ({ lifecycle, finishReason, hasToolCalls, usage }: State): ReadonlyArray<LLMEvent> => {
  if (!finishReason) return []
  const events: Array<LLMEvent> = []
  // A model may say that it just stopped though it called tools; the calls decide then. Other
  // reasons stay: "length" after a finished call is still "length".
  const reason = finishReason === "stop" && hasToolCalls ? "tool-calls" : finishReason
  Lifecycle.finish(lifecycle, events, { reason, ...(usage && { usage }) })
  return events
}
