import { once } from "node:events"
import { createServer } from "node:http"
import { type AddressInfo, createServer as createSilentServer } from "node:net"
import { describe, expect, it } from "vitest"
import { type WebSocket, WebSocketServer } from "ws"
import { createWebSocketFetch, TITLE_HEADER } from "./createWebSocketFetch.ts"

const complete = JSON.stringify({ type: "response.completed" })
const part = JSON.stringify({ type: "response.output_text.delta", delta: "Hello" })

type Answer = (socket: WebSocket, turn: number) => void

/** Speaks over sockets as `answer` does, and says "http" over HTTP. */
const open = async (answer: Answer, options: Parameters<typeof createWebSocketFetch>[0] = {}, refusal?: number) => {
  const opened: Array<string | undefined> = []
  const asked: Array<object> = []
  const seen: Array<boolean> = []
  const server = createServer(({ headers }, response) => {
    seen.push(TITLE_HEADER in headers)
    response.end("http")
  })
  const sockets = new WebSocketServer({
    server,
    verifyClient: (_: unknown, decide: (isFine: boolean, status?: number) => void) => decide(!refusal, refusal),
  })
  sockets.on("connection", (socket, { headers }) => {
    opened.push(headers.authorization)
    socket.on("message", (message) => answer(socket, asked.push(JSON.parse(String(message)))))
  })
  await once(server.listen(0, "127.0.0.1"), "listening")
  const fetch = createWebSocketFetch(options)
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1/responses`
  const request = (headers = {}, init: RequestInit = {}) =>
    fetch(url, {
      method: "POST",
      headers: { Authorization: "Bearer one", "x-session-affinity": "session", ...headers },
      body: JSON.stringify({ model: "gpt", input: [{}], stream: true }),
      ...init,
    })
  return {
    opened,
    asked,
    seen,
    fetch,
    request,
    ask: async (headers = {}, init: RequestInit = {}) => {
      const response = await request(headers, init)
      return `${response.status} ${await response.text().catch(({ message }: Error) => `failed: ${message}`)}`
    },
    [Symbol.asyncDispose]: async () => {
      fetch.close()
      for (const socket of sockets.clients) socket.terminate()
      server.closeAllConnections()
      await new Promise((closed) => server.close(closed))
    },
  }
}

const answered = `200 data: ${part}\n\ndata: ${complete}\n\ndata: [DONE]\n\n`
const sayHello: Answer = (socket) => [part, complete].forEach((event) => socket.send(event))

describe("a conversation over a socket", () => {
  it("keeps it for the next question, until somebody else asks", async () => {
    await using openai = await open(sayHello)
    for (const Authorization of ["Bearer one", "Bearer one", "Bearer two"])
      expect(await openai.ask({ Authorization })).toBe(answered)
    expect(openai.opened).toEqual(["Bearer one", "Bearer two"])
    expect(openai.asked[0]).toEqual({ type: "response.create", model: "gpt", input: [{}] })
  })

  it("doesn't wait for an answer that is still coming, and leaves other requests to HTTP", async () => {
    const { promise, resolve } = Promise.withResolvers<WebSocket>()
    await using openai = await open(resolve)
    const first = openai.ask()
    const socket = await promise
    expect(await openai.ask()).toBe("200 http")
    expect(await openai.ask({ [TITLE_HEADER]: "true", "x-session-affinity": "other" })).toBe("200 http")
    expect(await openai.ask({ "x-session-affinity": "" })).toBe("200 http")
    expect(await openai.ask({ "x-session-affinity": "other" }, { body: '{"input":[1]}' })).toBe("200 http")
    sayHello(socket, 1)
    expect(await first).toBe(answered)
    expect(openai.seen).not.toContain(true)
  })

  it("goes on over HTTP at once where sockets are blocked, and doesn't try again", async () => {
    for (const refusal of [401, 429, 502]) {
      await using openai = await open(sayHello, {}, refusal)
      expect(await openai.ask()).toBe("200 http")
    }
    let attempts = 0
    const silent = createSilentServer(() => attempts++).listen(0, "127.0.0.1")
    await once(silent, "listening")
    const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}/responses`
    await using openai = await open(sayHello, { url, connectTimeout: 50 })
    expect([await openai.ask(), await openai.ask({ "x-session-affinity": "other" })]).toEqual(["200 http", "200 http"])
    expect(attempts).toBe(1)
    // Requests may have a shorter limit than sockets.
    await using hasty = await open(sayHello, { url })
    await expect(hasty.ask({}, { signal: AbortSignal.timeout(50) })).rejects.toThrow("timeout")
    expect(await hasty.ask()).toBe("200 http")
    silent.close()
  })

  it("lets the server wait while nobody reads, and takes that for no silence", async () => {
    let said = 0
    const letters = JSON.stringify({ delta: "a".repeat(1_000_000) })
    const answer: Answer = async (socket) => {
      for (; said < 30; said++) await new Promise((sent) => socket.send(letters, sent))
      socket.send(complete)
    }
    await using openai = await open(answer, { idleTimeout: 500 })
    const response = await openai.request()
    await new Promise((waited) => setTimeout(waited, 1000))
    expect(said).toBeLessThan(20)
    expect(await response.text()).toContain("[DONE]")
    expect(said).toBe(30)
  })

  it.each<[string, Answer, string]>([
    [
      "the server hangs up",
      (socket) => socket.send(part, () => socket.close(1009, "sorry")),
      "200 failed: WebSocket closed before response.completed (code 1009: message too big: sorry)",
    ],
    ["the server falls silent", (socket) => socket.send(part), "200 failed: idle timeout waiting for websocket"],
    ["bytes come", (socket) => socket.send(Buffer.of(1)), "200 failed: Unexpected binary WebSocket frame"],
    [
      "the connection has served too long",
      (socket) =>
        socket.send(
          '{"type":"error","status":400,"error":{"code":"websocket_connection_limit_reached","message":"old"}}',
        ),
      "200 failed: old",
    ],
    [
      "the provider refuses",
      (socket) => socket.send('{"type":"error","status":429,"headers":{"no name":"ü→"}}'),
      '429 {"type":"error","status":429,"headers":{"no name":"ü→"}}',
    ],
    [
      "the provider refuses in mid-answer",
      (socket) =>
        [part, '{"type":"error","status":429,"error":{"message":"slow"}}'].forEach((event) => socket.send(event)),
      "200 failed: slow",
    ],
    [
      "the model stops early",
      (socket) => socket.send('{"type":"response.incomplete"}'),
      '200 data: {"type":"response.incomplete"}\n\ndata: [DONE]\n\n',
    ],
  ])("begins a new one after %s", async (_, answer, expected) => {
    const answerOnce: Answer = (socket, turn) => (turn === 1 ? answer : sayHello)(socket, turn)
    await using openai = await open(answerOnce, { idleTimeout: 200 })
    expect(await openai.ask()).toBe(expected)
    expect(await openai.ask()).toBe(answered)
    expect(openai.opened).toHaveLength(2)
  })

  it("goes on over HTTP after too many broken answers", async () => {
    await using openai = await open((socket) => socket.terminate(), { streamRetries: 2 })
    const answers = [await openai.ask(), await openai.ask(), await openai.ask(), await openai.ask()]
    expect(answers.map((answer) => answer.slice(0, 10))).toEqual(["200 failed", "200 failed", "200 http", "200 http"])
    expect(openai.asked).toHaveLength(3)
  })

  it("goes on over HTTP at once when it has grown too long for a socket", async () => {
    await using openai = await open((socket) => socket.close(1009))
    expect([await openai.ask(), await openai.ask()]).toEqual(["200 http", "200 http"])
    expect(openai.opened).toHaveLength(1)
  })

  it("ends with the reason of whoever gives it up", async () => {
    const limit = new Error("too slow")
    const controller = new AbortController()
    await using openai = await open(() => controller.abort(limit))
    await expect(openai.ask({}, { signal: controller.signal })).rejects.toBe(limit)
  })
})
