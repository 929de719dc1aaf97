/*
 * Feeds streams of model events to a publisher and checks the session events and messages that
 * result. Published events are recorded and applied at once to messages in memory, so a test can
 * look at both sides. The first two tests follow a call that succeeds and one that fails; the
 * table at the end holds sequences that must end in a defect, each with its exact message.
 */
import { assert, describe, it } from "@effect/vitest"
import { Cause, Effect, Exit } from "effect"
import type * as Event from "../../foundation/event/Event.ts"
import type * as EventV2 from "../../foundation/event/EventV2.ts"
import { AgentID } from "../../foundation/identifier/AgentID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { LLMEvent } from "../../llm/LLMEvent.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as ProviderV2 from "../../provider/ProviderV2.ts"
import * as MessageUpdater from "../../session/next/MessageUpdater.ts"
import { createLLMEventPublisher } from "./LLMEventPublisher.ts"
import { toLLMMessage } from "./toLLMMessages.ts"

const model = { id: ModelV2.ID.make("opus"), providerID: ProviderV2.ID.anthropic }

/** A publisher, what it told, and the messages that follow from it. */
const machine = () => {
  const told: Array<Event.Envelope> = []
  const state: MessageUpdater.State = { messages: [] }
  const adapter = MessageUpdater.memory(state)
  const publish: EventV2.Interface["publish"] = (definition, data) => {
    const event = { type: definition.type, data } as Event.Envelope
    told.push(event)
    // The event is applied before publishing counts as done, so the messages are up to date after
    // each step of a stream.
    return Effect.as(MessageUpdater.update(adapter, event as never), event as never)
  }
  const input = { sessionID: SessionID.descending(), agent: AgentID.make("build"), model }
  const publisher = createLLMEventPublisher({ publish } as EventV2.Interface, input)
  const stream = (...events: ReadonlyArray<LLMEvent>) =>
    Effect.forEach(events, (event) => publisher.publish(event), { discard: true })
  const kinds = () => told.map(({ type }) => type.replace("session.next.", ""))
  // The array is taken here once. The tests see later messages through it because the adapter
  // changes that same array.
  return { ...publisher, stream, told, kinds, messages: state.messages }
}

const { finish, providerError, stepFinish, stepStart, textDelta, textEnd, textStart } = LLMEvent
const { toolCall, toolError, toolInputDelta, toolInputEnd, toolInputStart, toolResult } = LLMEvent
const read = { id: "c", name: "read" }

describe("a model call", () => {
  it.effect("becomes one step of the session, which the next call can send again", () =>
    Effect.gen(function* () {
      const { stream, kinds, messages, stepSettlement, flush } = machine()
      yield* stream(stepStart({ index: 0 }), textStart({ id: "t" }), textDelta({ id: "t", text: "Hel" }))
      yield* stream(textDelta({ id: "t", text: "lo" }), textEnd({ id: "t" }))
      // No input start or end comes before this call. The publisher adds both, as the expected
      // events below show.
      yield* stream(toolCall({ ...read, input: { path: "a" } }))
      yield* stream(toolResult({ ...read, result: { type: "text", value: "one" } }))
      // This call is run by the provider. Its result doesn't repeat that, so the publisher has to
      // remember it from the call.
      yield* stream(toolCall({ id: "s", name: "search", input: {}, providerExecuted: true }))
      yield* stream(toolResult({ id: "s", name: "search", result: { type: "json", value: [1] } }))
      // This text never gets its end. The finish of the step closes it, which is why "cut o" still
      // appears in the message.
      yield* stream(textStart({ id: "u" }), textDelta({ id: "u", text: "cut o" }))
      const usage = { nonCachedInputTokens: 5, outputTokens: 100, reasoningTokens: 30 }
      yield* stream(stepFinish({ index: 0, reason: "tool-calls", usage }), finish({ reason: "tool-calls" }))
      // Everything was closed by the step's finish, so this second flush finds nothing open.
      yield* flush()
      assert.deepStrictEqual(kinds().slice(0, 9), [
        ...["step.started", "text.started", "text.delta", "text.delta", "text.ended"],
        ...["tool.input.started", "tool.input.ended", "tool.called", "tool.success"],
      ])
      // The 100 output tokens include the 30 for reasoning, which leaves 70. The cache counts
      // weren't given and become 0.
      const tokens = { input: 5, output: 70, reasoning: 30, cache: { read: 0, write: 0 } }
      assert.deepStrictEqual(stepSettlement(), { finish: "tool-calls", tokens })

      const sent = messages.flatMap((message) =>
        toLLMMessage(message, { id: model.id, provider: model.providerID } as never),
      )
      const parts = sent.map(({ role, content }) => [
        role,
        content.map((part) => ("text" in part ? part.text : part.type)),
      ])
      // The result of `read` goes back in a message of the tool's role, while that of the
      // provider's own `search` stays within the assistant's message.
      assert.deepStrictEqual(parts, [
        ["assistant", ["Hello", "tool-call", "tool-call", "tool-result", "cut o"]],
        ["tool", ["tool-result"]],
      ])
    }),
  )

  it.effect("that fails says so once, with what had come until then", () =>
    Effect.gen(function* () {
      const { stream, kinds, failAssistant, failUnsettledTools, hasActiveAssistant, hasProviderError, messages } =
        machine()
      // The input breaks off in the middle of its JSON, and the call itself never comes.
      yield* stream(toolInputStart(read), toolInputDelta({ ...read, text: '{"pa' }))
      yield* stream(providerError({ message: "overloaded" }))
      // The step has already failed with "overloaded", so this message is dropped. In the same
      // way, the second round of failing tools below finds none unsettled.
      yield* failAssistant("again")
      yield* failUnsettledTools("Tool execution interrupted")
      yield* failUnsettledTools("Tool execution interrupted")
      // The open input is ended before the step fails, and the tool fails after it.
      assert.deepStrictEqual(kinds(), [
        ...["step.started", "tool.input.started", "tool.input.delta", "tool.input.ended", "step.failed", "tool.failed"],
      ])
      assert.deepStrictEqual([hasActiveAssistant(), hasProviderError()], [false, true])
      assert.nestedInclude(messages[0], { finish: "error", "error.message": "overloaded" })
    }),
  )

  // A complete call and its result. The rows below repeat or leave out one of the two.
  const done = [toolCall({ ...read, input: {} }), toolResult({ ...read, result: { type: "text", value: "" } })]
  // The expected message, then the events that lead to it. The last event of a row is the one that
  // breaks the rule.
  const violations: ReadonlyArray<readonly [string, ReadonlyArray<LLMEvent>]> = [
    ["text delta before start: t", [textDelta({ id: "t", text: "" })]],
    ["Duplicate text start: t", [textStart({ id: "t" }), textStart({ id: "t" })]],
    ["Tool input end before start: c", [toolInputEnd(read)]],
    ["Tool input name changed for c: read -> write", [toolInputStart(read), toolInputEnd({ id: "c", name: "write" })]],
    ["Tool result before call: c", [toolInputStart(read), done[1]!]],
    ["Duplicate tool call: c", [done[0]!, done[0]!]],
    ["Duplicate tool result: c", [...done, done[1]!]],
    ["Duplicate tool error: c", [...done, toolError({ ...read, message: "" })]],
    ["Duplicate step finish", [stepFinish({ index: 0, reason: "stop" }), stepFinish({ index: 0, reason: "stop" })]],
  ]
  for (const [message, events] of violations)
    it.effect(`is broken off: ${message}`, () =>
      Effect.gen(function* () {
        // A violation is a defect and not a typed error, so the whole exit is taken and its cause
        // is reduced to the error thrown.
        const exit = yield* Effect.exit(machine().stream(...events))
        assert.strictEqual(Exit.isFailure(exit) && (Cause.squash(exit.cause) as Error).message, message)
      }),
    )
})
