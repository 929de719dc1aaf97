/**
 * Tells the session what one model call streams. The call has one step; a sequence that no provider may send is a defect.
 * Its operations run one at a time: whoever has several tasks puts a lock around them.
 */
import { Effect } from "effect"
import type * as EventV2 from "../../foundation/event/EventV2.ts"
import type { AgentID } from "../../foundation/identifier/AgentID.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import type { ProviderMetadata } from "../../llm/Content.ts"
import type * as LLMEvent from "../../llm/LLMEvent.ts"
import { ToolOutput, type ToolResultValue } from "../../llm/ToolOutput.ts"
import type { Usage } from "../../llm/Usage.ts"
import type * as ModelV2 from "../../provider/ModelV2.ts"
import * as SessionEvent from "../../session/next/SessionEvent.ts"
import * as SessionMessage from "../../session/next/SessionMessage.ts"
import type { TokenTotals } from "../../session/record/Tokens.ts"

export interface Input {
  readonly sessionID: SessionID
  readonly agent: AgentID
  readonly model: ModelV2.Ref
  /** Taken before the call. */
  readonly snapshot?: string | undefined
}

/**
 * Exists once the step's finish has come; a call that breaks off before that has none.
 */
export interface StepSettlement {
  readonly finish: LLMEvent.FinishReason
  readonly tokens: TokenTotals
}

/**
 * What is known of one tool call. The flags start as false and are never reset: the input ends,
 * the call is made, then it is settled by a result or a failure. A call can also be failed before
 * it was ever made, when its input was cut off.
 */
interface Call {
  readonly assistantMessageID: SessionMessage.ID
  readonly name: string
  inputEnded: boolean
  called: boolean
  settled: boolean
  providerExecuted: boolean
  providerMetadata: ProviderMetadata | undefined
}

/**
 * Dies instead of failing, so a violation doesn't show in the error type and callers can't handle
 * it as an ordinary failure.
 */
const violation = (message: string) => Effect.die(new Error(message))

/**
 * Missing, infinite and NaN counts become 0, and so do negative ones: -5 gives 0.
 */
const count = (tokens: number | undefined) =>
  tokens !== undefined && Number.isFinite(tokens) ? Math.max(0, tokens) : 0

/**
 * The parts don't overlap. With 100 output tokens of which 30 are reasoning, `output` is 70 and
 * `reasoning` 30.
 */
export const tokensOf = (usage: Usage | undefined): TokenTotals => ({
  input: count(usage?.nonCachedInputTokens),
  output: count(usage?.visibleOutputTokens),
  reasoning: count(usage?.reasoningTokens),
  cache: { read: count(usage?.cacheReadInputTokens), write: count(usage?.cacheWriteInputTokens) },
})

type AnyRecord = Readonly<Record<string, unknown>>

const isRecord = (value: unknown): value is AnyRecord =>
  typeof value === "object" && value !== null && !Array.isArray(value)

/**
 * The session's events need a record here. `{ path: "a" }` stays as it is, `[1]` becomes `{ value:
 * [1] }`, and null or undefined becomes `{}`.
 */
const asRecord = (value: unknown): AnyRecord => {
  if (isRecord(value)) return value
  return value === undefined || value === null ? {} : { value }
}

/**
 * `JSON.stringify` returns undefined for values such as undefined or a function; `String` then
 * provides the text.
 */
const textOf = (value: unknown) => (typeof value === "string" ? value : (JSON.stringify(value) ?? String(value)))

const unknownError = (message: string): SessionMessage.UnknownError => ({ type: "unknown", message })

/** The words of an error that a tool has put into a record. */
const complaintOf = ({ value }: ToolResultValue) =>
  isRecord(value) && typeof value["message"] === "string" ? value["message"] : textOf(value)

/** Collects blocks that come in pieces. */
const fragments = <E>(
  name: string,
  ended: (id: string, text: string, providerMetadata?: ProviderMetadata) => Effect.Effect<unknown, E>,
) => {
  // An identifier is in this map from its start to its end, so its presence alone tells whether a
  // block is open.
  const open = new Map<string, Array<string>>()
  const end = Effect.fnUntraced(function* (id: string, providerMetadata?: ProviderMetadata) {
    const texts = open.get(id)
    if (!texts) return yield* violation(`${name} end before start: ${id}`)
    // The pieces "Hel" and "lo" are handed over as "Hello". The block leaves the map only after
    // `ended` has succeeded.
    yield* ended(id, texts.join(""), providerMetadata)
    open.delete(id)
  })
  return {
    // `start` and `append` change the map as soon as they are called, not when their effect runs.
    // Build the effect only where it is run at once.
    start: (id: string) => {
      if (open.has(id)) return violation(`Duplicate ${name} start: ${id}`)
      open.set(id, [])
      return Effect.void
    },
    append: (id: string, text: string) => {
      const texts = open.get(id)
      if (!texts) return violation(`${name} delta before start: ${id}`)
      texts.push(text)
      return Effect.void
    },
    end,
    // The keys are copied because `end` removes them from the map. Blocks end in the order in
    // which they started, and without provider metadata, since none has come for them.
    flush: () => Effect.forEach([...open.keys()], (id) => end(id), { discard: true }),
  }
}

/**
 * All state lives in this closure, so each model call needs a publisher of its own.
 */
export const createLLMEventPublisher = (events: EventV2.Interface, input: Input) => {
  const { sessionID, agent, model, snapshot } = input
  const calls = new Map<string, Call>()
  // Set once and never cleared: everything that this call streams belongs to one assistant
  // message.
  let messageID: SessionMessage.ID | undefined
  let isActive = false
  let hasFailed = false
  let hasProviderFailed = false
  let settlement: StepSettlement | undefined

  const now = () => ({ sessionID, timestamp: Date.now() })

  const startAssistant = Effect.fnUntraced(function* () {
    if (messageID) return messageID
    const assistantMessageID = SessionMessage.ID.create()
    // Remembered before the event is published, so whoever asks in the meantime gets the same
    // identifier and doesn't start a second step.
    messageID = assistantMessageID
    isActive = true
    const step = { ...now(), assistantMessageID, agent, model, ...(snapshot && { snapshot }) }
    yield* events.publish(SessionEvent.Step.Started, step)
    return assistantMessageID
  })

  // Starts the step if nothing has done so yet. Whichever content comes first therefore opens the
  // message, without its handler having to know.
  const inStep = () => Effect.map(startAssistant(), (assistantMessageID) => ({ ...now(), assistantMessageID }))

  const ofCall = (callID: string, { assistantMessageID }: Call) => ({ ...now(), assistantMessageID, callID })

  const texts = fragments("text", (textID, text) =>
    Effect.flatMap(inStep(), (step) => events.publish(SessionEvent.Text.Ended, { ...step, textID, text })),
  )
  const reasonings = fragments("reasoning", (reasoningID, text, providerMetadata) =>
    Effect.flatMap(inStep(), (step) =>
      events.publish(SessionEvent.Reasoning.Ended, {
        ...step,
        reasoningID,
        text,
        ...(providerMetadata && { providerMetadata }),
      }),
    ),
  )
  const inputs = fragments("tool input", (callID, text) => {
    // Never missing: `startInput` records the call before it opens the input.
    const call = calls.get(callID)!
    return Effect.tap(events.publish(SessionEvent.Tool.Input.Ended, { ...ofCall(callID, call), text }), () =>
      Effect.sync(() => {
        call.inputEnded = true
      }),
    )
  })

  // Ends whatever is still open: texts first, then reasoning, then tool inputs, whatever order
  // they were streamed in. Running it again without new blocks does nothing.
  const flush = Effect.fn("SessionRunner.flush")(function* () {
    yield* texts.flush()
    yield* reasonings.flush()
    yield* inputs.flush()
  })

  /** The call under that identifier, which must have kept its name. */
  const recorded = (
    what: string,
    missing: "start" | "call",
    { id, name }: { readonly id: string; readonly name: string },
  ) => {
    const call = calls.get(id)
    // With "start", it is enough that the input has begun. With "call", the call itself must have
    // been made, so a result right after the input's start is a violation.
    if (!call || (missing === "call" && !call.called)) return violation(`${what} before ${missing}: ${id}`)
    return call.name === name
      ? Effect.succeed(call)
      : violation(`${what.replace(/ (end|delta)$/, "")} name changed for ${id}: ${call.name} -> ${name}`)
  }

  const startInput = Effect.fnUntraced(function* ({ id, name }: { readonly id: string; readonly name: string }) {
    // Calls stay in the map after they are settled, so an identifier can't be used twice within
    // one model call.
    if (calls.has(id)) return yield* violation(`Duplicate tool input start: ${id}`)
    const assistantMessageID = yield* startAssistant()
    const state = { inputEnded: false, called: false, settled: false, providerExecuted: false }
    const call = { assistantMessageID, name, ...state, providerMetadata: undefined }
    // Must come before `inputs.start`: a flush looks up the call of each open input here.
    calls.set(id, call)
    yield* inputs.start(id)
    yield* events.publish(SessionEvent.Tool.Input.Started, { ...ofCall(id, call), name })
  })

  const endInput = Effect.fnUntraced(function* (event: { readonly id: string; readonly name: string }) {
    const { inputEnded } = yield* recorded("Tool input end", "start", event)
    // Checked here since the input is no longer open by then, and the collector would report an
    // end before any start.
    if (inputEnded) return yield* violation(`Duplicate tool input end: ${event.id}`)
    yield* inputs.end(event.id)
  })

  const call = Effect.fnUntraced(function* (event: LLMEvent.ToolCall) {
    const { id, name, providerMetadata, providerExecuted: executed = false } = event
    // Some calls arrive whole, without their input being streamed. Start and end are then added,
    // so the session sees the same sequence of events for each call.
    if (!calls.has(id)) yield* startInput(event)
    if (!calls.get(id)!.inputEnded) yield* endInput(event)
    // Also compares the name, which nothing has done yet for this event if the input had already
    // ended.
    const known = yield* recorded("Tool call", "start", event)
    if (known.called) return yield* violation(`Duplicate tool call: ${id}`)
    Object.assign(known, { called: true, providerExecuted: executed, providerMetadata })
    yield* events.publish(SessionEvent.Tool.Called, {
      ...ofCall(id, known),
      tool: name,
      input: asRecord(event.input),
      provider: { executed, ...(providerMetadata && { metadata: providerMetadata }) },
    })
  })

  const settle = Effect.fnUntraced(function* (event: LLMEvent.ToolResult, outputPaths: ReadonlyArray<string>) {
    const { id, result, providerMetadata } = event
    const known = yield* recorded("Tool result", "call", event)
    // A call may have been failed from outside before its own error arrives, so a late error is
    // ignored. A late success would contradict what was published and is a violation.
    if (known.settled) return yield* result.type === "error" ? Effect.void : violation(`Duplicate tool result: ${id}`)
    known.settled = true
    // Either event may say that the provider ran the tool; a result that is silent about it
    // inherits this from the call.
    const executed = known.providerExecuted || event.providerExecuted === true
    const provider = { executed, ...(providerMetadata && { metadata: providerMetadata }) }
    if (result.type === "error") {
      const failure = { error: unknownError(complaintOf(result)), result, provider }
      return yield* events.publish(SessionEvent.Tool.Failed, { ...ofCall(id, known), ...failure })
    }
    // An output that the event brings along wins over one derived from the result's value.
    const output = event.output ?? ToolOutput.fromResultValue(result)
    if (!output) return yield* violation(`Unsupported tool result: ${textOf(result)}`)
    yield* events.publish(SessionEvent.Tool.Success, {
      ...ofCall(id, known),
      structured: asRecord(output.structured),
      content: output.content,
      outputPaths,
      ...(executed && { result }),
      provider,
    })
  })

  const fail = (callID: string, known: Call, message: string, metadata: ProviderMetadata | undefined) => {
    // Marked as soon as this is called, before the event is published, so the call no longer
    // counts as unsettled.
    known.settled = true
    return events.publish(SessionEvent.Tool.Failed, {
      ...ofCall(callID, known),
      error: unknownError(message),
      provider: { executed: known.providerExecuted, ...(metadata && { metadata }) },
    })
  }

  const failAssistant = Effect.fnUntraced(function* (message: string) {
    // The first failure wins. Later messages are dropped, so the step is reported as failed once.
    if (hasFailed) return
    // Unfinished blocks are ended first, so what had come until then is recorded ahead of the
    // failure. If nothing had come, `inStep` below starts a step that can fail.
    yield* flush()
    const step = yield* inStep()
    isActive = false
    hasFailed = true
    yield* events.publish(SessionEvent.Step.Failed, { ...step, error: unknownError(message) })
  })

  // Asks for a handler for each type of event, with the event narrowed to that type. A type added
  // to the stream doesn't compile until it is handled here.
  type Handlers = {
    readonly [Type in LLMEvent.LLMEvent["type"]]: (
      event: Extract<LLMEvent.LLMEvent, { readonly type: Type }>,
      outputPaths: ReadonlyArray<string>,
    ) => Effect.Effect<unknown>
  }

  // `step-start` does nothing, as the step begins with its first content or its failure. The other
  // handlers check the order of events before they publish, so a violation leaves no event of its
  // own.
  const handlers: Handlers = {
    "step-start": () => Effect.void,
    "text-start": Effect.fnUntraced(function* ({ id: textID }) {
      yield* texts.start(textID)
      yield* events.publish(SessionEvent.Text.Started, { ...(yield* inStep()), textID })
    }),
    "text-delta": Effect.fnUntraced(function* ({ id: textID, text: delta }) {
      yield* texts.append(textID, delta)
      yield* events.publish(SessionEvent.Text.Delta, { ...(yield* inStep()), textID, delta })
    }),
    "text-end": ({ id }) => texts.end(id),
    "reasoning-start": Effect.fnUntraced(function* ({ id: reasoningID, providerMetadata }) {
      yield* reasonings.start(reasoningID)
      const metadata = providerMetadata && { providerMetadata }
      yield* events.publish(SessionEvent.Reasoning.Started, { ...(yield* inStep()), reasoningID, ...metadata })
    }),
    "reasoning-delta": Effect.fnUntraced(function* ({ id: reasoningID, text: delta }) {
      yield* reasonings.append(reasoningID, delta)
      yield* events.publish(SessionEvent.Reasoning.Delta, { ...(yield* inStep()), reasoningID, delta })
    }),
    "reasoning-end": ({ id, providerMetadata }) => reasonings.end(id, providerMetadata),
    "tool-input-start": startInput,
    "tool-input-delta": Effect.fnUntraced(function* (event) {
      const { id, text: delta } = event
      const known = yield* recorded("Tool input delta", "start", event)
      // An input can have ended through a flush and not just through its own end event; either way
      // nothing may be added.
      if (known.inputEnded) return yield* violation(`Tool input delta after end: ${id}`)
      yield* inputs.append(id, delta)
      yield* events.publish(SessionEvent.Tool.Input.Delta, { ...ofCall(id, known), delta })
    }),
    "tool-input-end": endInput,
    "tool-call": call,
    "tool-result": settle,
    "tool-error": Effect.fnUntraced(function* (event) {
      const known = yield* recorded("Tool error", "call", event)
      // Stricter than an error that comes as a result: a second outcome is a violation here, even
      // if the first was a failure.
      if (known.settled) return yield* violation(`Duplicate tool error: ${event.id}`)
      yield* fail(event.id, known, event.message, event.providerMetadata)
    }),
    "step-finish": Effect.fnUntraced(function* ({ reason: finish, usage }) {
      yield* flush()
      if (settlement) return yield* violation("Duplicate step finish")
      isActive = false
      // No event tells the session of this. The reason and the tokens are kept for whoever asks
      // `stepSettlement`.
      settlement = { finish, tokens: tokensOf(usage) }
    }),
    finish: () => Effect.void,
    "provider-error": ({ message }) => {
      // Kept apart from `hasFailed`, which `failAssistant` also sets for failures that don't come
      // from the provider.
      hasProviderFailed = true
      return failAssistant(message)
    },
  }

  return {
    publish: Effect.fn("SessionRunner.publishLLMEvent")(
      (event: LLMEvent.LLMEvent, outputPaths: ReadonlyArray<string> = []): Effect.Effect<void> =>
        Effect.asVoid(handlers[event.type](event as never, outputPaths)),
    ),
    flush,
    failAssistant,
    /** With `hostedOnly`, only calls that the provider runs. */
    failUnsettledTools: Effect.fn("SessionRunner.failUnsettledTools")((message: string, hostedOnly = false) =>
      Effect.forEach(
        [...calls].filter(([, known]) => !known.settled && (!hostedOnly || known.providerExecuted)),
        ([id, known]) => fail(id, known, message, known.providerMetadata),
        { discard: true },
      ),
    ),
    startAssistant,
    assistantMessageID: (callID: string) => {
      const known = calls.get(callID)
      return known ? Effect.succeed(known.assistantMessageID) : violation(`Unknown tool call: ${callID}`)
    },
    // True from the step's start until it finishes or fails, whereas `hasAssistantStarted` stays
    // true afterwards.
    hasActiveAssistant: () => isActive,
    hasAssistantStarted: () => messageID !== undefined,
    hasProviderError: () => hasProviderFailed,
    stepSettlement: () => settlement,
  }
}

export type LLMEventPublisher = ReturnType<typeof createLLMEventPublisher>
