import { once } from "node:events"
import { type AddressInfo, createServer } from "node:net"
import { Effect, Layer, Stream } from "effect"
import { assert, it } from "vitest"
import { type WebSocket, WebSocketServer } from "ws"
import * as Auth from "../Auth.ts"
import * as RequestExecutor from "../http/RequestExecutor.ts"
import type { LLMError } from "../LLMError.ts"
import * as LLMClient from "../route/LLMClient.ts"
import { plainRoute, requestOf } from "../testing/plainRoute.ts"
import { json } from "./webSocketJson.ts"
import * as WebSocketExecutor from "./WebSocketExecutor.ts"

const transport = json({
  toMessage: (body) => Effect.succeed({ type: "ask", body }),
  encodeMessage: (message) => JSON.stringify(message),
})

const answering = async (answer: (socket: WebSocket, message: string) => void) => {
  const server = new WebSocketServer({
    port: 0,
    host: "127.0.0.1",
    verifyClient: ({ req }: { req: { headers: object } }) => "authorization" in req.headers,
  })
  await once(server, "listening")
  server.on("connection", (socket) => socket.on("message", (message) => answer(socket, String(message))))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    server,
    [Symbol.asyncDispose]: async () => {
      for (const client of server.clients) client.terminate()
      await new Promise((closed) => server.close(closed))
    },
  }
}

const listen = (url: string, auth = Auth.bearer("a-secret"), limits = {}) => {
  const request = requestOf(plainRoute.with({ transport, auth, endpoint: { baseURL: url } }))
  const layer = Layer.provide(LLMClient.layer, Layer.merge(RequestExecutor.fetchLayer, WebSocketExecutor.layer))
  const heard = Stream.runFold(
    LLMClient.stream(request),
    () => "",
    (text, event) => text + (event.type === "text-delta" ? event.text : ""),
  )
  const told = Effect.match(heard, { onSuccess: (text) => text, onFailure: (error: LLMError) => error.message })
  const limited = Effect.provideService(told, RequestExecutor.CurrentLimits, limits)
  return Effect.runPromise(Effect.provide(limited, layer))
}

it("a request is one message, each message of the answer one event, and the socket is closed afterwards", async () => {
  await using peer = await answering((socket, message) => {
    socket.send(JSON.stringify({ text: JSON.parse(message).body.prompt }))
    socket.send(Buffer.from('{"text": "你好", "end": true}'))
  })
  assert.strictEqual(await listen(peer.url), "Hello你好")
  for (const client of peer.server.clients) await once(client, "close")
})

it.for([
  ["fails", (socket: WebSocket) => socket.terminate(), /WebSocket closed with code 1006/],
  ["ends too early", (socket: WebSocket) => socket.close(1000), /without a terminal finish event/],
] as const)("an answer that %s is no success", async ([, stop, message]) => {
  await using peer = await answering(stop)
  assert.match(await listen(peer.url), message)
})

it("a socket that isn't opened tells why", async () => {
  await using peer = await answering(() => {})
  assert.match(await listen(peer.url, Auth.none), /Failed to open WebSocket: .*401/)
  assert.match(await listen("ftp://127.0.0.1"), /Unsupported WebSocket URL protocol ftp:/)
})

it("a socket that nobody opens or that falls silent is given up", async () => {
  await using mute = createServer((socket) => socket.resume()).listen(0, "127.0.0.1")
  await once(mute, "listening")
  const url = `http://127.0.0.1:${(mute.address() as AddressInfo).port}`
  assert.match(await listen(url, undefined, { headerTimeout: 50 }), /WebSocket took too long to open/)
  await using peer = await answering((socket) => socket.send('{"text": "Once"}'))
  assert.match(await listen(peer.url, undefined, { chunkTimeout: 50 }), /WebSocket fell silent/)
})
