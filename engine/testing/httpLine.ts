/** Answers over HTTP: in a stream if the client wants one, otherwise whole. */
import { once } from "node:events"
import type { ServerResponse } from "node:http"
import type { Content, Cut, Refusal } from "./answers.ts"
import type { Line, Output } from "./Line.ts"
import type { Ending, Protocol, StreamEvent } from "./protocols/Protocol.ts"

/** Whom an answer is for, and how it is written. */
export interface Asking {
  readonly protocol: Protocol
  readonly model: string
  readonly body: any
  readonly isStream: boolean
}

/**
 * Each way also ends the response, even after its connection is destroyed: that sets
 * `writableEnded`, by which `httpLine` tells the server's own cut from a client that left.
 */
const cuts: Readonly<Record<Cut, (response: ServerResponse) => void>> = {
  reset: (response) => {
    response.socket?.resetAndDestroy()
    response.end()
  },
  "hang-up": (response) => {
    response.socket?.destroy()
    response.end()
  },
  "mid-line": (response) => void response.end('data: {"id":"cut","obj'),
  early: (response) => void response.end(),
}

/**
 * A plain string goes out as it stands, not as JSON. The blank line closes an event; without it
 * the client would take the next one for a part of it.
 */
const sentEvent = (event: StreamEvent | string) => {
  if (typeof event === "string") return Buffer.from(`data: ${event}\n\n`)
  return Buffer.from(`${event.type ? `event: ${event.type}\n` : ""}data: ${JSON.stringify(event)}\n\n`)
}

const serverSentEvents = { type: "text/event-stream", frame: sentEvent }

/**
 * The refusal's own headers come last and can replace the content type, which is otherwise judged
 * by the body: `<html>Busy</html>` goes out as HTML.
 */
const sendRefusal = ({ refusal: documentOf }: Protocol, refusal: Refusal, response: ServerResponse) => {
  const type = refusal.body?.trimStart().startsWith("<") ? "text/html" : "application/json"
  response.writeHead(refusal.status, { "content-type": type, ...refusal.headers })
  response.end(refusal.body ?? JSON.stringify(documentOf(refusal)))
}

const streamed = ({ protocol, model, body }: Asking, ending: Ending, response: ServerResponse): Output => {
  const writer = protocol.write(model, ending, body)
  const { type, frame } = protocol.stream ?? serverSentEvents
  const send = (events: ReadonlyArray<StreamEvent | string>) => {
    // The opening events travel with whatever is sent first, be it content, the end or a failure.
    // Sent headers are the mark that they are out, so they can't go twice.
    const all = response.headersSent ? events : [...writer.start(), ...events]
    response.write(Buffer.concat(all.map((event) => frame(event as StreamEvent))))
  }
  response.setHeader("content-type", type)
  return {
    content: (content) => send(writer.content(content)),
    end: () => {
      send(writer.end())
      response.end()
    },
    fail: (refusal) => {
      send([protocol.refusal(refusal)])
      response.end()
    },
  }
}

/**
 * Collects the contents and sends nothing before the end, so a failure midway can still go out
 * with its own status, and `hasBegun` stays false until then.
 */
const whole = ({ protocol, model, body }: Asking, ending: Ending, response: ServerResponse): Output => {
  const contents: Array<Content> = []
  response.setHeader("content-type", "application/json")
  return {
    content: (content) => void contents.push(content),
    fail: (refusal) => sendRefusal(protocol, refusal, response),
    end: () => void response.end(JSON.stringify(protocol.whole(model, contents, ending, body))),
  }
}

/**
 * The listener for `close` is set up with the line, before anything is sent, so a client that
 * leaves early is noticed too.
 */
export const httpLine = (asking: Asking, response: ServerResponse): Line => ({
  refuse: (refusal) => sendRefusal(asking.protocol, refusal, response),
  open: (ending) => (asking.isStream ? streamed : whole)(asking, ending, response),
  hasBegun: () => response.headersSent,
  cut: (how) => cuts[how](response),
  outcome: once(response, "close").then(() => (response.writableEnded ? "answered" : "abandoned")),
})
