import { StreamProviderError } from "ai"
import { Effect, Stream } from "effect"
import type { LLMEvent, ProviderErrorEvent, ToolCall } from "../../llm/LLMEvent.ts"
import type * as Tool from "../../llm/tools/Tool.ts"
import * as ToolRuntime from "../../llm/tools/ToolRuntime.ts"

type Events = Stream.Stream<LLMEvent, unknown>

/** What the provider reports in the middle of its answer ends it, as with the model SDK. */
const reported = ({ message, classification, retryable = false }: ProviderErrorEvent) =>
  new StreamProviderError({
    message,
    isRetryable: retryable,
    ...(classification && { code: "context_length_exceeded" }),
    data: { message },
  })

const isLocalCall = (event: LLMEvent): event is ToolCall => event.type === "tool-call" && !event.providerExecuted

/**
 * An answer, then what its tools give, then the end of its step. Tools begin when the answer is complete, for a model is
 * asked again if it breaks off. The step ends after them: whoever listens notes then which files have changed, and may sum
 * up the conversation.
 */
export const withTools = (
  answer: Events,
  tools: Tool.ToolSet,
  repair: (call: ToolCall) => Effect.Effect<ToolCall>,
): Events =>
  Stream.suspend(() => {
    const calls: Array<ToolCall> = []
    const ending: Array<LLMEvent> = []
    const told = answer.pipe(
      Stream.mapEffect((event): Effect.Effect<LLMEvent, unknown> => {
        if (event.type === "provider-error") return Effect.fail(reported(event))
        return isLocalCall(event) ? repair(event) : Effect.succeed(event)
      }),
      Stream.filter((event) => {
        if (isLocalCall(event)) calls.push(event)
        const isEnd = event.type === "step-finish" || event.type === "finish"
        if (isEnd) ending.push(event)
        return !isEnd
      }),
    )
    const eventsOf = (call: ToolCall) =>
      Stream.unwrap(Effect.map(ToolRuntime.dispatch(tools, call), ({ events }) => Stream.fromIterable(events)))
    const results = Stream.suspend(() =>
      Stream.flatMap(Stream.fromIterable(calls), eventsOf, { concurrency: "unbounded" }),
    )
    const end = Stream.suspend(() => Stream.fromIterable(ending))
    // The user may be asked about one call while the tools of others run.
    return told.pipe(Stream.concat(results), Stream.concat(end), Stream.buffer({ capacity: "unbounded" }))
  })
