/** Reads the events of Anthropic's Messages. */
import { Effect, Schema } from "effect"
import type { LLMError } from "../LLMError.ts"
import { type FinishReason, LLMEvent } from "../LLMEvent.ts"
import { isRecord } from "../Options.ts"
import { own } from "../own.ts"
import { encodeJson, sumTokens, totalTokens } from "../ProviderShared.ts"
import type { Step } from "../route/Protocol.ts"
import * as Lifecycle from "../stream/Lifecycle.ts"
import { reportedFailure } from "../stream/reportedFailure.ts"
import * as ToolStream from "../stream/ToolStream.ts"
import { Usage } from "../Usage.ts"
import { isServerToolResult, LABEL, SERVER_TOOL_RESULT_NAMES, type ServerToolResult } from "./anthropicBody.ts"
import { present } from "./present.ts"

/**
 * A field may be missing or null as well as filled, so its readers go by `??`, by truth or by `!=
 * null`. A test for undefined alone would let null through.
 */
const maybe = <A>(schema: Schema.Codec<A, unknown>) => Schema.optional(Schema.NullOr(schema))
const text = maybe(Schema.String)

const UsageRecord = Schema.Struct({
  input_tokens: maybe(Schema.Finite),
  output_tokens: maybe(Schema.Finite),
  cache_creation_input_tokens: maybe(Schema.Finite),
  cache_read_input_tokens: maybe(Schema.Finite),
})

const Block = Schema.Struct({
  type: Schema.String,
  id: text,
  name: text,
  text,
  thinking: text,
  /** Thoughts that the provider keeps to itself and wants back. */
  data: text,
  /** Nearly always empty: the arguments come in pieces. */
  input: Schema.optional(Schema.Unknown),
  tool_use_id: text,
  content: Schema.optional(Schema.Unknown),
})

const Delta = Schema.Struct({
  type: text,
  text,
  thinking: text,
  partial_json: text,
  signature: text,
  stop_reason: text,
  stop_sequence: text,
})

/**
 * One shape serves every kind of event, with nearly all of it optional. As `type` is any string, a
 * kind that has no entry in `changes` still decodes, and `step` lets it pass without a change.
 */
export const Event = Schema.Struct({
  type: Schema.String,
  index: Schema.optional(Schema.Finite),
  message: maybe(Schema.Struct({ usage: maybe(UsageRecord) })),
  content_block: maybe(Block),
  delta: maybe(Delta),
  usage: maybe(UsageRecord),
  error: Schema.optional(Schema.Unknown),
})
export type Event = typeof Event.Type

/**
 * The changes below spread it into a new one. `tools` has to stay a member, since `step` tells a
 * state from an LLMError by it.
 */
export interface State {
  readonly tools: ToolStream.PendingTools
  readonly lifecycle: Lifecycle.LifecycleState
  readonly usage?: Usage | undefined
  /** What the provider has said of its end, possibly bit by bit. */
  readonly ending?: Pick<typeof Delta.Type, "stop_reason" | "stop_sequence"> | undefined
}

export const initial = (): State => ({ tools: ToolStream.empty(), lifecycle: Lifecycle.initial() })

const reasons: Readonly<Record<string, FinishReason>> = {
  end_turn: "stop",
  stop_sequence: "stop",
  pause_turn: "stop",
  max_tokens: "length",
  model_context_window_exceeded: "length",
  tool_use: "tool-calls",
  refusal: "content-filter",
}

type Raw = typeof UsageRecord.Type

/** Each report holds what is new: the first the input, the last the output. */
const usageOf = (reports: Raw): Usage => {
  const nonCachedInputTokens = reports.input_tokens ?? undefined
  const cacheReadInputTokens = reports.cache_read_input_tokens ?? undefined
  const cacheWriteInputTokens = reports.cache_creation_input_tokens ?? undefined
  // `input_tokens` leaves out what the cache dealt with, so the whole input is a sum: 10 new, 90
  // read from the cache and 5 written to it make 105.
  const inputTokens = sumTokens(nonCachedInputTokens, cacheReadInputTokens, cacheWriteInputTokens)
  const outputTokens = reports.output_tokens ?? undefined
  return new Usage({
    inputTokens,
    outputTokens,
    nonCachedInputTokens,
    cacheReadInputTokens,
    cacheWriteInputTokens,
    totalTokens: totalTokens(inputTokens, outputTokens, undefined),
    providerMetadata: { anthropic: reports },
  })
}

const isPresent = ([, value]: readonly [string, unknown]) => value != null

/**
 * The raw counts under `providerMetadata.anthropic` are the memory between reports: they are read
 * back, overlaid and turned into a fresh Usage. Later counts replace earlier ones and are not
 * added to them. After {input_tokens: 12, output_tokens: 1}, a report of {input_tokens: null,
 * output_tokens: 40} gives 12 and 40; without the filter, the null would wipe out the 12.
 */
export const mergeUsage = (earlier: Usage | undefined, later: Raw | null | undefined): Usage | undefined => {
  if (!later) return earlier
  const known = earlier?.providerMetadata?.["anthropic"]
  return usageOf({ ...known, ...Object.fromEntries(Object.entries(later).filter(isPresent)) })
}

/**
 * Start, delta and stop of a block share its index, so each can work out the same id without
 * asking the state. The prefix keeps a text and a thought of the same index apart.
 */
const textId = ({ index = 0 }: Event) => `text-${index}`
const thoughtId = ({ index = 0 }: Event) => `reasoning-${index}`

/**
 * Events go into the array in the order in which they are to be told. The result is the next
 * state, or an error that makes `step` fail and drop them.
 */
type Change = (state: State, event: Event, events: Array<LLMEvent>) => State | LLMError

/**
 * Goes by the content's own type: "web_search_tool_result_error" counts as a failure, while
 * content without such an ending is passed on as JSON.
 */
const isFailed = (content: unknown) =>
  isRecord(content) && typeof content["type"] === "string" && content["type"].endsWith("_tool_result_error")

const serverResult = (type: ServerToolResult, { tool_use_id: id, content }: typeof Block.Type) =>
  LLMEvent.toolResult({
    id: id ?? "",
    name: SERVER_TOOL_RESULT_NAMES[type],
    result: isFailed(content) ? { type: "error", value: content } : { type: "json", value: content },
    providerExecuted: true,
    providerMetadata: { anthropic: { blockType: type } },
  })

const openTool: Change = (state, { index, content_block: block }, events) => {
  if (!block || index === undefined) return state
  // A call without an id goes by its index: block 2 becomes "2".
  const call = { id: block.id ?? String(index), name: block.name ?? "" }
  // `stepStart` gets the same array, so it has to run before the push for the step to open ahead
  // of the call.
  const lifecycle = Lifecycle.stepStart(state.lifecycle, events)
  events.push(LLMEvent.toolInputStart(call))
  const isServers = block.type === "server_tool_use" && { providerExecuted: true }
  // An empty object counts as no arguments. Written out as "{}" it would stand before the pieces
  // still to come, and `{}{"a":1}` is no JSON.
  const isWhole = isRecord(block.input) && Object.keys(block.input).length > 0
  const input = isWhole ? encodeJson(block.input) : ""
  return { ...state, lifecycle, tools: ToolStream.start(state.tools, index, { ...call, input, ...isServers }) }
}

const blockStarts: Readonly<Record<string, Change>> = {
  tool_use: openTool,
  server_tool_use: openTool,
  text: (state, event, events) => {
    const begun = event.content_block?.text
    return begun ? { ...state, lifecycle: Lifecycle.textDelta(state.lifecycle, events, textId(event), begun) } : state
  },
  thinking: (state, event, events) => {
    const begun = event.content_block?.thinking
    if (!begun) return state
    return { ...state, lifecycle: Lifecycle.reasoningDelta(state.lifecycle, events, thoughtId(event), begun) }
  },
  redacted_thinking: (state, event, events) => {
    const metadata = { anthropic: { redactedData: event.content_block?.data } }
    // Such a block comes whole, with no deltas to wait for, so it is opened and closed at once.
    // Both events carry the data.
    const opened = Lifecycle.reasoningStart(state.lifecycle, events, thoughtId(event), metadata)
    return { ...state, lifecycle: Lifecycle.reasoningEnd(opened, events, thoughtId(event), metadata) }
  },
}

const onContentBlockStart: Change = (state, event, events) => {
  const { content_block: block } = event
  if (!block) return state
  // Results of the provider's own tools come whole in this one event and are dealt with below.
  // Other blocks go by the table, and a type without an entry changes nothing.
  if (!isServerToolResult(block.type)) return own(blockStarts, block.type)?.(state, event, events) ?? state
  const lifecycle = Lifecycle.stepStart(state.lifecycle, events)
  events.push(serverResult(block.type, block))
  return { ...state, lifecycle }
}

const MISSING = `${LABEL} tool argument delta is missing its tool call`

/**
 * The filled field decides, not `delta.type`, and the first one found wins. Empty strings count as
 * missing, so an empty piece changes nothing.
 */
export const onContentBlockDelta: Change = (state, event, events) => {
  const { index } = event
  const delta = event.delta ?? {}
  const { lifecycle, tools } = state
  if (delta.text) return { ...state, lifecycle: Lifecycle.textDelta(lifecycle, events, textId(event), delta.text) }
  if (delta.thinking) {
    return { ...state, lifecycle: Lifecycle.reasoningDelta(lifecycle, events, thoughtId(event), delta.thinking) }
  }
  if (delta.signature) {
    const metadata = { anthropic: { signature: delta.signature } }
    // A model may keep its thoughts to itself and still want their seal back.
    const opened = Lifecycle.reasoningStart(lifecycle, events, thoughtId(event))
    // The signature travels on the end event, so the thought is closed here and not left to
    // content_block_stop, which has no signature to give.
    return { ...state, lifecycle: Lifecycle.reasoningEnd(opened, events, thoughtId(event), metadata) }
  }
  if (!delta.partial_json || index === undefined) return state
  // Pieces belong to the call opened at the same index. Where there is none, the result is an
  // error and the whole step fails with it.
  const appended = ToolStream.appendExisting(LABEL, tools, index, delta.partial_json, MISSING)
  if (ToolStream.isError(appended)) return appended
  const started = appended.events.length > 0 ? Lifecycle.stepStart(lifecycle, events) : lifecycle
  events.push(...appended.events)
  return { ...state, lifecycle: started, tools: appended.tools }
}

export const onContentBlockStop: Change = (state, event, events) => {
  if (event.index === undefined) return state
  // The stop event gives an index but not the kind of block. So the calls are asked first, and
  // only if they have no events to give are the text and the thought of that index ended.
  const finished = ToolStream.finish(state.tools, event.index)
  if (finished.events) {
    const lifecycle = Lifecycle.stepStart(state.lifecycle, events)
    events.push(...finished.events)
    return { ...state, lifecycle, tools: finished.tools }
  }
  const withoutText = Lifecycle.textEnd(state.lifecycle, events, textId(event))
  return { ...state, lifecycle: Lifecycle.reasoningEnd(withoutText, events, thoughtId(event)) }
}

/**
 * A report that leaves out a reason or a sequence, or gives null, keeps what an earlier one said.
 */
const onMessageDelta: Change = (state, { delta, usage }) => ({
  ...state,
  usage: mergeUsage(state.usage, usage),
  ending: {
    stop_reason: delta?.stop_reason ?? state.ending?.stop_reason,
    stop_sequence: delta?.stop_sequence ?? state.ending?.stop_sequence,
  },
})

const changes: Readonly<Record<string, Change>> = {
  // A new message starts its counts afresh and does not build on those in the state.
  message_start: (state, { message }) => ({ ...state, usage: mergeUsage(undefined, message?.usage) }),
  content_block_start: onContentBlockStart,
  content_block_delta: onContentBlockDelta,
  content_block_stop: onContentBlockStop,
  message_delta: onMessageDelta,
  // Not everybody gives a reason.
  message_stop: (state) => ({ ...state, ending: state.ending && { stop_reason: "unknown", ...present(state.ending) } }),
  // A reported failure is an event for the listener, not an LLMError: the step succeeds and the
  // state stays.
  error: (state, { error }, events) => {
    events.push(reportedFailure(error))
    return state
  },
}

export const terminal = ({ type }: Event): boolean => type === "message_stop"

export const step = (state: State, event: Event): Effect.Effect<Step<State>, LLMError> => {
  const events: Array<LLMEvent> = []
  const changed = own(changes, event.type)?.(state, event, events) ?? state
  return "tools" in changed ? Effect.succeed([changed, events]) : Effect.fail(changed)
}

/** Without a word of its end, the answer broke off. */
export const onHalt = ({ lifecycle, usage, ending }: State): ReadonlyArray<LLMEvent> => {
  // The reason comes in `message_delta`. If that left it out, `message_stop` fills in "unknown",
  // which is enough to pass here.
  if (!ending?.stop_reason) return []
  const events: Array<LLMEvent> = []
  const { stop_reason: reason, stop_sequence: stopSequence } = ending
  Lifecycle.finish(lifecycle, events, {
    reason: own(reasons, reason) ?? "unknown",
    ...(usage && { usage }),
    ...(stopSequence && { providerMetadata: { anthropic: { stopSequence } } }),
  })
  return events
}
