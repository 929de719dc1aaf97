/** Sends the body as one message over a WebSocket of its own, and reads every message that comes back as a frame. */
import { Effect, Stream } from "effect"
import type * as Headers from "effect/http/Headers"
import { CurrentLimits } from "../http/RequestExecutor.ts"
import { LLMError, Transport as TransportFailure } from "../LLMError.ts"
import { jsonRequestParts } from "./requestParts.ts"
import type { Transport } from "./Transport.ts"
import { messageText } from "./WebSocketExecutor.ts"

export interface WebSocketJsonOptions<Message> {
  readonly toMessage: (jsonBody: unknown) => Effect.Effect<Message, LLMError>
  readonly encodeMessage: (message: Message) => string
}

export interface WebSocketPrepared {
  readonly url: string
  readonly headers: Headers.Headers
  readonly message: string
}

/** Only a number above zero sets one. */
const limitOf = (ms: unknown) => (typeof ms === "number" && ms > 0 ? ms : Infinity)

const failed = (method: string, message: string, kind = "websocket") => {
  const reason = new TransportFailure({ message, kind })
  return new LLMError({ module: "WebSocketExecutor", method, reason })
}

const schemes: Readonly<Record<string, string>> = { "https:": "wss:", "http:": "ws:" }

const webSocketUrl = (url: URL): Effect.Effect<string, LLMError> => {
  const scheme = schemes[url.protocol]
  return scheme
    ? Effect.succeed(scheme + url.href.slice(url.protocol.length))
    : Effect.fail(failed("prepare", `Unsupported WebSocket URL protocol ${url.protocol}`))
}

export const json = <Message>(
  options: WebSocketJsonOptions<Message>,
): Transport<WebSocketPrepared, string, WebSocketJsonOptions<Message>> => ({
  id: "websocket-json",
  // It would stay open for the next request.
  patience: 0,
  with: (patch) => json({ ...options, ...patch }),
  prepare: Effect.fnUntraced(function* (input) {
    const { url, jsonBody, headers } = yield* jsonRequestParts(input)
    const address = yield* webSocketUrl(url)
    return { url: address, headers, message: options.encodeMessage(yield* options.toMessage(jsonBody)) }
  }),
  frames: ({ url, headers, message }, _request, { webSocket }) => {
    if (!webSocket) return Stream.fail(failed("json", "WebSocket JSON transport requires WebSocketExecutor.Service"))
    const connected = Effect.acquireRelease(webSocket.open(url, headers), ({ close }) => close, { interruptible: true })
    return Stream.unwrap(
      Effect.gen(function* () {
        const { headerTimeout, chunkTimeout } = yield* CurrentLimits
        const { sendText, messages } = yield* Effect.timeoutOrElse(connected, {
          duration: limitOf(headerTimeout),
          orElse: () => Effect.fail(failed("open", "WebSocket took too long to open", "Timeout")),
        })
        yield* sendText(message)
        const decoder = new TextDecoder()
        return messages.pipe(
          Stream.timeoutOrElse({
            duration: limitOf(chunkTimeout),
            orElse: () => Stream.fail(failed("message", "WebSocket fell silent", "Timeout")),
          }),
          Stream.map((received) => messageText(received, decoder)),
        )
      }),
    )
  },
})

export const jsonTransport = { id: "websocket-json", with: json } as const
