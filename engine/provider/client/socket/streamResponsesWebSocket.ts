/** Asks for one answer over an open socket. It looks to the model's client as if it came over HTTP. */
import { APICallError } from "@ai-sdk/provider"
import type { RawData, WebSocket } from "ws"
import { ResponseStreamError } from "../../../foundation/network/boundedFetch.ts"
import { closeMessage } from "./connectResponsesWebSocket.ts"
import { readEvent, type Refusal } from "./responseEvent.ts"

/** Only after a complete answer can the socket serve another request. One that is too big never gets through. */
export type Ending = "complete" | "incomplete" | "broken" | "aborted" | "too big"

interface Options {
  readonly socket: WebSocket
  readonly body: object
  /** In milliseconds. */
  readonly idleTimeout: number
  readonly signal?: AbortSignal | null | undefined
  readonly onEnd: (ending: Ending) => void
}

interface Streamed {
  readonly response: Response
  /** What came first: an event, a refusal, or the end of the connection. Fails when the request is aborted before. */
  readonly first: Promise<"event" | "broken" | Refusal>
}

const encoder = new TextEncoder()

const serverSentEvent = (text: string) =>
  encoder.encode(
    text
      .split(/\r?\n/)
      .map((line) => `data: ${line}\n`)
      .join("") + "\n",
  )

/** Somebody who leaves does so. Any other reason is a limit for a server that is too slow. */
export const isAbortError = (reason: unknown): boolean => reason instanceof Error && reason.name === "AbortError"

/** In bytes. A server that says more than is read waits, as it does over HTTP. */
const longestQueue = 1_000_000

export const streamResponsesWebSocket = ({ socket, body, idleTimeout, signal, onEnd }: Options): Streamed => {
  const first = Promise.withResolvers<"event" | "broken" | Refusal>()
  let reply: ReadableStreamDefaultController<Uint8Array>
  let silence: NodeJS.Timeout | undefined
  let hasBegun = false
  let isOver = false

  const end = (ending: Ending, close: () => void) => {
    if (isOver) return
    isOver = true
    clearTimeout(silence)
    socket.off("message", receive).off("error", onError).off("close", onClose)
    signal?.removeEventListener("abort", abort)
    socket.resume()
    onEnd(ending)
    close()
  }

  const fail = (message: string, ending: Ending = "broken") =>
    end(ending, () => {
      first.resolve("broken")
      reply.error(new ResponseStreamError(message))
    })

  const expect = (what: string) => {
    clearTimeout(silence)
    if (!isOver && !socket.isPaused) silence = setTimeout(() => fail(`idle timeout ${what}`), idleTimeout)
  }

  /** While nobody reads, the server's silence isn't its own. */
  const hold = () => {
    clearTimeout(silence)
    socket.pause()
  }

  const refuse = (refusal: Refusal) =>
    end("incomplete", () => {
      const { status: statusCode, headers: responseHeaders, body: responseBody, message } = refusal
      first.resolve(refusal)
      const facts = { url: socket.url, requestBodyValues: body, statusCode, responseHeaders, responseBody }
      reply.error(new APICallError({ message, ...facts }))
    })

  const receive = (data: RawData, isBinary: boolean) => {
    if (isBinary) return fail("Unexpected binary WebSocket frame")
    const text = String(data)
    const event = readEvent(text)
    if (event.is === "limit") return fail(event.message)
    if (event.is === "refusal") return refuse(event.refusal)
    first.resolve("event")
    hasBegun = true
    reply.enqueue(serverSentEvent(text))
    if (event.is === "part") return (reply.desiredSize ?? 0) > 0 ? expect("waiting for websocket") : hold()
    return end(event.isComplete ? "complete" : "incomplete", () => {
      reply.enqueue(serverSentEvent("[DONE]"))
      reply.close()
    })
  }

  const onError = ({ message }: Error) => fail(message)
  const onClose = (code: number, reason: Buffer) =>
    fail(
      closeMessage("WebSocket closed before response.completed", code, reason),
      code === 1009 && !hasBegun ? "too big" : "broken",
    )

  /** Whoever has set a limit finds its own reason again. */
  const abort = () =>
    end(isAbortError(signal?.reason) ? "aborted" : "broken", () => {
      first.reject(signal?.reason)
      reply.error(signal?.reason)
    })

  const goOn = () => {
    if (isOver || !socket.isPaused) return
    socket.resume()
    expect("waiting for websocket")
  }

  const stream = new ReadableStream<Uint8Array>(
    {
      start: (controller) => {
        reply = controller
      },
      pull: goOn,
      cancel: () => end("aborted", () => first.resolve("broken")),
    },
    new ByteLengthQueuingStrategy({ highWaterMark: longestQueue }),
  )
  socket.on("message", receive).on("error", onError).on("close", onClose)
  signal?.addEventListener("abort", abort)
  if (signal?.aborted) abort()
  else {
    expect("sending websocket request")
    const { stream: _, background: __, ...request } = body as Readonly<Record<string, unknown>>
    socket.send(JSON.stringify({ type: "response.create", ...request }), (error) =>
      error ? fail(error.message) : expect("waiting for websocket"),
    )
  }
  return {
    response: new Response(stream, { headers: { "content-type": "text/event-stream" } }),
    first: first.promise,
  }
}
