/** Records on their way to one client. They are written as server-sent events and wait until the client reads them. */
import { Cause, Effect, Queue, Schema, Stream } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"

/** The client reads more slowly than the engine works. It has to ask again what it missed. */
export class FellBehind extends Schema.TaggedError<FellBehind>()("FellBehind", { limit: Schema.Finite }) {}

/** In characters. A long conversation with its files takes some megabytes. */
const patience = 32 * 1024 * 1024

export interface Feed {
  /** Never waits. Does nothing once the feed has ended. */
  readonly push: (record: object) => void
  /** Whoever reads gets what still waits, and then the end. */
  readonly end: () => void
  readonly response: HttpServerResponse.HttpServerResponse
}

/** Many clients hear of one record. */
const written = new WeakMap<object, string>()

const write = (record: object): string => {
  const text = written.get(record) ?? `data: ${JSON.stringify(record)}\n\n`
  written.set(record, text)
  return text
}

export const streamHeaders = {
  "cache-control": "no-cache, no-transform",
  "x-accel-buffering": "no",
  "x-content-type-options": "nosniff",
  // The connection is of no use to anybody afterwards, and would keep a server that stops.
  connection: "close",
}

const encoder = new TextEncoder()

export const make = (limit = patience): Effect.Effect<Feed> =>
  Effect.map(Queue.unbounded<string, FellBehind | Cause.Done>(), (queue) => {
    let waiting = 0
    let isOpen = true

    const push = (record: object) => {
      if (!isOpen) return
      const text = write(record)
      waiting += text.length
      if (waiting <= limit) return void Queue.offerUnsafe(queue, text)
      isOpen = false
      Effect.runSync(Effect.ignore(Queue.clear(queue)))
      Queue.failCauseUnsafe(queue, Cause.fail(new FellBehind({ limit })))
    }

    const body = Stream.fromQueue(queue).pipe(
      Stream.mapArray((texts) => {
        const text = texts.join("")
        waiting -= text.length
        return [encoder.encode(text)]
      }),
    )
    return {
      push,
      end: () => {
        isOpen = false
        Queue.endUnsafe(queue)
      },
      response: HttpServerResponse.stream(body, { contentType: "text/event-stream", headers: streamHeaders }),
    }
  })
