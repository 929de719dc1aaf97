/*
 * Turns a stream of events into one finished response. Each event passes through `reduce` into a
 * `ResponseState`, and `complete` makes a response of that state once it has a finish reason. The
 * response keeps the events beside the message, and the text, reasoning and tool calls are read
 * from those events on demand.
 */
import { Chunk, Schema } from "effect"
import { type EventOf, FinishReason, LLMEvent } from "./LLMEvent.ts"
import { Message } from "./Message.ts"
import { empty, reduce, type ResponseState, usageOf } from "./ResponseState.ts"
import { Usage } from "./Usage.ts"

/** A whole answer, folded from its events. */
export class LLMResponse extends Schema.Class<LLMResponse>("LLM.Response")({
  message: Message,
  events: Schema.Array(LLMEvent.schema),
  usage: Schema.optional(Usage),
  finishReason: FinishReason,
}) {
  static readonly empty = empty
  static readonly reduce = reduce

  /** Absent until the stream has ended. */
  static complete({ message, events, usage, finishReason }: ResponseState): LLMResponse | undefined {
    // An absent reason is returned as it is, so a broken-off stream gives `undefined` rather than
    // a partial response.
    return finishReason && new LLMResponse({ message, events: Chunk.toReadonlyArray(events), usage, finishReason })
  }

  static fromEvents(events: Iterable<LLMEvent>): LLMResponse | undefined {
    return LLMResponse.complete(Array.from(events).reduce(reduce, empty()))
  }

  static text({ events }: LLMResponse): string {
    // Joins the deltas of all text blocks in order of arrival, with nothing between blocks;
    // interleaved blocks come out interleaved, unlike in `message`.
    return events.map((event) => (event.type === "text-delta" ? event.text : "")).join("")
  }

  static reasoning({ events }: LLMResponse): string {
    return events.map((event) => (event.type === "reasoning-delta" ? event.text : "")).join("")
  }

  static toolCalls({ events }: LLMResponse): ReadonlyArray<EventOf<"toolCall">> {
    return events.filter(LLMEvent.is.toolCall)
  }

  static usage({ usage, events }: LLMResponse): Usage | undefined {
    // The response's own usage comes first; otherwise the last event that reported any decides.
    return usage ?? events.map(usageOf).findLast((reported) => reported !== undefined)
  }

  get text(): string {
    return LLMResponse.text(this)
  }

  get reasoning(): string {
    return LLMResponse.reasoning(this)
  }

  get toolCalls(): ReadonlyArray<EventOf<"toolCall">> {
    return LLMResponse.toolCalls(this)
  }
}
