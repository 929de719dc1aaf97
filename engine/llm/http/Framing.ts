/** Cuts the bytes of an answer into frames, each of which a protocol reads as one event. */
import { Effect, Stream } from "effect"
import * as Sse from "effect/encoding/Sse"
import type { LLMError } from "../LLMError.ts"
import { eventError } from "../protocolErrors.ts"
import { untilLast } from "../stream/untilLast.ts"

export interface Framing<Frame> {
  readonly id: string
  readonly frame: (bytes: Stream.Stream<Uint8Array, LLMError>) => Stream.Stream<Frame, LLMError>
}

/** Ends the streams of several providers. It is no JSON, and by then their last event has said everything. */
const DONE = "[DONE]"

/** In milliseconds. Servers hang up right after their last word, or never. */
export const HTTP_PATIENCE = 1000

/** No line of an event stream begins like a JSON text or a web page. */
const isOther = (text: string) => /^\s*[{[<]/.test(text)

/** One for each answer. */
const reader = () => {
  const decoder = new TextDecoder()
  const read: Array<string> = []
  let beforeEvents: string | undefined = ""
  const parser = Sse.makeParser((event) => {
    if (event._tag !== "Event" || event.data === "") return
    beforeEvents = undefined
    read.push(event.data)
  })
  return {
    feed: (bytes: Uint8Array) => {
      const text = decoder.decode(bytes, { stream: true })
      if (beforeEvents !== undefined) beforeEvents += text
      return parser.feed(text)
    },
    take: () => read.splice(0),
    /** Some providers refuse a request in a plain answer, or give all of it at once. */
    rest: () => (beforeEvents !== undefined && isOther(beforeEvents) ? [beforeEvents] : []),
  }
}

const readEvents = Stream.mapAccumArrayEffect(
  reader,
  (events, chunks: ReadonlyArray<Uint8Array>) => {
    const failure = chunks.map(events.feed).find((error) => error !== undefined)
    return failure ? Effect.fail(eventError("sse", failure.message)) : Effect.succeed([events, events.take()] as const)
  },
  { onHalt: (events) => events.rest() },
)

const isDone = (data: string) => data.trim() === DONE

/** Server-sent events, without their names: the protocols find all that they need in the data. */
export const sse: Framing<string> = {
  id: "sse",
  frame: (bytes) => Stream.filter(untilLast(readEvents(bytes), isDone, HTTP_PATIENCE), (data) => !isDone(data)),
}
