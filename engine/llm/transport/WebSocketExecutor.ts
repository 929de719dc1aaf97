/** Opens WebSockets to providers, through the user's proxy. Each serves one request. */
import { Cause, Context, Effect, Layer, Queue, Stream } from "effect"
import type { CloseEvent, ErrorEvent, MessageEvent, WebSocket } from "ws"
import { openWebSocket } from "../../foundation/network/openWebSocket.ts"
import { redactUrl } from "../http/redaction.ts"
import { LLMError, Transport } from "../LLMError.ts"

export type WebSocketMessage = string | Uint8Array

/**
 * Belongs to whoever opened it: nothing here closes it after a successful opening unless close is
 * run.
 */
export interface WebSocketConnection {
  readonly sendText: (text: string) => Effect.Effect<void, LLMError>
  /** Ends when the other side closes in order. */
  readonly messages: Stream.Stream<WebSocketMessage, LLMError>
  readonly close: Effect.Effect<void>
}

export interface Interface {
  readonly open: (
    url: string,
    headers: Readonly<Record<string, string>>,
  ) => Effect.Effect<WebSocketConnection, LLMError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/LLM/WebSocketExecutor") {}

const NORMAL = 1000
/** The other side closed in order and gave no code. */
const NO_STATUS = 1005

type Kind = "open" | "message" | "close" | "write"

/**
 * Puts the address into the reason only after redactUrl, so build failures here rather than by
 * hand.
 */
const failure = (url: string, method: string, kind: Kind, message: string): LLMError =>
  new LLMError({ module: "WebSocketExecutor", method, reason: new Transport({ message, kind, url: redactUrl(url) }) })

/**
 * Falls back for values that are no Error and also for an Error with an empty message.
 */
const thrown = (error: unknown, otherwise: string) => (error instanceof Error && error.message) || otherwise

interface Listeners {
  readonly open?: () => void
  readonly message?: (event: MessageEvent) => void
  readonly error: (event: ErrorEvent) => void
  readonly close: (event: CloseEvent) => void
}

/** Gives what ends it. */
const listen = (socket: WebSocket, listeners: Listeners): (() => void) => {
  // Object.entries loses which listener belongs to which event. The cast treats each pair as one
  // for "open" just to satisfy the types; at run time the names and listeners still match.
  const entries = Object.entries(listeners) as ReadonlyArray<["open", () => void]>
  for (const [type, listener] of entries) socket.addEventListener(type, listener)
  // Removal needs the same function objects that were added, hence the shared entries.
  return () => {
    for (const [type, listener] of entries) socket.removeEventListener(type, listener)
  }
}

/**
 * A socket that is closing or closed already is left alone, so this may run twice, as it does when
 * waiting is interrupted and fromWebSocket then closes as well.
 */
const hangUp = (socket: WebSocket) => {
  if (socket.readyState === socket.OPEN || socket.readyState === socket.CONNECTING) socket.close(NORMAL)
}

const waitOpen = (socket: WebSocket, url: string): Effect.Effect<void, LLMError> =>
  Effect.callback((resume) => {
    const fail = (message: string) => resume(Effect.fail(failure(url, "open", "open", message)))
    // The socket may have opened before anyone listened. Its open event would not come again, and
    // waiting for it would never end.
    if (socket.readyState === socket.OPEN) return resume(Effect.void)
    if (socket.readyState !== socket.CONNECTING) {
      return fail(`WebSocket closed before opening (state ${socket.readyState})`)
    }
    // The listeners use settle, which is defined further down. That works because events arrive
    // only after this function has run to its end.
    const forget = listen(socket, {
      open: () => settle(() => resume(Effect.void)),
      error: ({ message, type }) => settle(() => fail(`Failed to open WebSocket: ${message || type}`)),
      close: ({ code }) => settle(() => fail(`WebSocket closed before opening with code ${code}`)),
    })
    // Stops listening before it tells the outcome, so the first event decides: an error followed
    // by a close is reported as the error alone.
    const settle = (tell: () => void) => {
      forget()
      tell()
    }
    // Runs if the waiting is interrupted, so that a socket nobody waits for any more does not stay
    // open.
    return Effect.sync(() => settle(() => hangUp(socket)))
  })

const bytesOf = (data: unknown): Uint8Array | undefined => {
  if (data instanceof ArrayBuffer) return new Uint8Array(data)
  // A view may cover just part of its buffer, so offset and length must go along: 3 bytes at
  // offset 8 of a large buffer give those 3, not the whole. The memory is shared, not copied.
  return ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : undefined
}

/**
 * Listens for messages before it waits for the opening, because the other side may send its first
 * message right after it.
 */
export const fromWebSocket = (socket: WebSocket, url: string): Effect.Effect<WebSocketConnection, LLMError> =>
  Effect.gen(function* () {
    // Nobody may lose a message, nor hold up the socket.
    const received = yield* Queue.unbounded<WebSocketMessage, LLMError | Cause.Done>()
    const fail = (kind: Kind, message: string) =>
      Queue.failCauseUnsafe(received, Cause.fail(failure(url, "message", kind, message)))
    const forget = listen(socket, {
      message: ({ data }) => {
        // Text stays text and binary data becomes bytes. Other payloads, such as a list of
        // buffers, make the stream fail instead of being skipped.
        const message = typeof data === "string" ? data : bytesOf(data)
        if (message === undefined) fail("message", "Unsupported WebSocket message payload")
        else Queue.offerUnsafe(received, message)
      },
      error: ({ message, type }) => fail("message", `WebSocket error: ${message || type}`),
      close: ({ code }) => {
        // Codes 1000 and 1005 end the stream. With others, such as 1006 for a connection that
        // broke off, it fails, so a cut answer is not taken for a whole one.
        if (code === NORMAL || code === NO_STATUS) Queue.endUnsafe(received)
        else fail("close", `WebSocket closed with code ${code}`)
      },
    })
    const close = Effect.gen(function* () {
      // Comes first, so that the close event caused by our own hanging up no longer reaches the
      // queue.
      forget()
      yield* Queue.shutdown(received)
      hangUp(socket)
    })
    // Covers interruption as well as failure. If the opening succeeds, nothing is closed and the
    // caller takes over.
    yield* Effect.onError(waitOpen(socket, url), () => close)
    return {
      messages: Stream.fromQueue(received),
      sendText: (text) =>
        Effect.try({
          try: () => socket.send(text),
          // Catches only what send throws at once. Trouble that shows later arrives as an error or
          // close event and fails the messages.
          catch: (error) => failure(url, "sendText", "write", thrown(error, "Failed to send WebSocket message")),
        }),
      close,
    }
  })

export const make: Interface = {
  open: Effect.fn("WebSocketExecutor.open")(function* (url, headers) {
    const socket = yield* Effect.tryPromise({
      try: () => openWebSocket(url, headers),
      catch: (error) => failure(url, "open", "open", thrown(error, "Failed to construct WebSocket")),
    })
    return yield* fromWebSocket(socket, url)
  }),
}

export const layer = Layer.succeed(Service, make)

/**
 * Leaves the decoder to the caller, who can keep one for the whole connection. Text messages do
 * not touch it.
 */
export const messageText = (
  message: WebSocketMessage,
  decoder: { readonly decode: (bytes: Uint8Array) => string },
): string => (typeof message === "string" ? message : decoder.decode(message))
