/*
 * Drives the engine's server over real HTTP, and inside the process, against a model whose answers
 * are scripted. Most tests open an engine with `openServer`, take a client for a fresh folder and
 * create a session through it; `await using` closes the engine even when a check fails. Tests that
 * listen to events open the stream before they cause anything, so that no event slips by. The
 * others look at stopping, ports, access, traces and configuration, often with a bare `fetch` to
 * see status and headers.
 */
import { Effect, Layer, Tracer } from "effect"
import { expect, it } from "vitest"
import { GlobalBus, type GlobalEvent } from "../foundation/event/GlobalBus.ts"
import { asks, silence, waitFor } from "../testing/answers.ts"
import { engineServices } from "../app/testing/engineServices.ts"
import { makeServer } from "./Server.ts"
import { serverServices } from "./serverServices.ts"
import { openServer } from "./testing/openServer.ts"

/**
 * Only the fields that the tests read. `delta` carries a piece of text, and events without one
 * lack it.
 */
interface Heard {
  readonly type: string
  readonly properties: { readonly delta?: string; readonly sessionID?: string }
}

type Engine = Awaited<ReturnType<typeof openServer>>

/**
 * Reads the greeting before it returns, so whatever happens afterwards reaches the stream. With a
 * single attempt the client doesn't connect again, and the stream ends when the server ends it.
 */
const follow = async (client: ReturnType<Engine["clientIn"]>) => {
  const { stream } = await client.event.subscribe({}, { maxAttempts: 1 })
  expect((await stream.next()).value).toMatchObject({ type: "server.connected" })
  return stream as AsyncGenerator<Heard, void, undefined>
}

/**
 * `throwOnError` makes a refused request reject here, so that `data` is there afterwards.
 */
const create = async (client: ReturnType<Engine["clientIn"]>) =>
  (await client.session.create({}, { throwOnError: true })).data!.id

const say = (text: string) => ({ parts: [{ type: "text" as const, text }] })

it("a client hears the answer while the model still speaks", async () => {
  // Holds the model back between its two pieces of text. If the server kept the answer until it
  // was complete, the gate would never open and the test would run out of time.
  const gate = Promise.withResolvers<void>()
  await using engine = await openServer([[asks("weather"), ["It is ", waitFor(gate.promise), "sunny."]]])
  const client = engine.clientIn(engine.folder())
  const sessionID = await create(client)
  const events = await follow(client)
  const { response } = await client.session.promptAsync({ sessionID, ...say("weather?") })
  // The response is here before the answer is finished, as the gate opens only in the loop below.
  expect(response.status).toBe(204)

  let text = ""
  for await (const { type, properties } of events) {
    text += properties.delta ?? ""
    // The model goes on only when its first words have arrived here.
    if (text === "It is ") gate.resolve()
    // The stream would stay open after the turn, so the loop has to leave by itself.
    if (type === "session.idle") break
  }
  expect(text).toBe("It is sunny.")
  // A session at rest is not listed, hence an empty object.
  expect((await client.session.status()).data).toEqual({})
})

it("many sessions in several folders each get their own answer", async () => {
  // The model repeats the prompt, so an answer that reached the wrong session shows by its number.
  await using engine = await openServer([[() => true, ({ prompt }) => `You said ${prompt}`]])
  const clients = Array.from({ length: 8 }, () => engine.clientIn(engine.folder()))
  const sessions = await Promise.all(
    Array.from({ length: 40 }, async (_, index) => {
      // Spreads 40 sessions over 8 folders, five in each; number 9 goes to the client at index 1.
      const client = clients[index % clients.length]!
      const sessionID = await create(client)
      const { data } = await client.session.prompt({ sessionID, ...say(`number ${index}`) }, { throwOnError: true })
      return data!.parts.flatMap((part) => (part.type === "text" ? [part.text] : []))
    }),
  )
  // `Promise.all` keeps the order of the sessions, whichever answer comes first.
  expect(sessions).toEqual(Array.from({ length: 40 }, (_, index) => [`You said number ${index}`]))
})

it("a client that reads too slowly learns that it missed something, and others don't", async () => {
  await using engine = await openServer()
  const client = engine.clientIn(engine.folder())
  // Keeps the client's usual attempts, unlike `quick`, which gets one and so can't hide a lost
  // connection by opening another.
  const { stream: slow } = await client.global.event()
  expect((await slow.next()).value).toMatchObject({ payload: { type: "server.connected" } })
  const { stream: quick } = await client.global.event({}, { maxAttempts: 1 })
  await quick.next()
  /** Passes over others, such as a sign of life on a busy machine. */
  const nextOf = async (stream: typeof slow, type: string) => {
    for (;;) {
      const { payload } = (await stream.next()).value as GlobalEvent
      if (payload.type === type) return payload
    }
  }
  // Sixty of these make 60 million characters, far more than a reader that has stopped reading can
  // be expected to have buffered for it.
  const text = "x".repeat(1_000_000)
  for (let count = 0; count < 60; count++) {
    GlobalBus.emit("event", { payload: { type: "test.text", properties: { text, count } } })
    // `quick` reads each event before the next is sent and so never falls behind. The count proves
    // that none is missing.
    expect(await nextOf(quick, "test.text")).toMatchObject({ properties: { count } })
  }
  // The greeting was already read above, so this is a second one: the sign that the client has to
  // catch up.
  await nextOf(slow, "server.connected")
})

it("a server that stops ends its event streams at once", async () => {
  await using engine = await openServer()
  const client = engine.clientIn(engine.folder())
  const streams = await Promise.all(Array.from({ length: 10 }, () => follow(client)))
  // A stream of the other event route, which has to end as well.
  const newer = await fetch(`${engine.baseUrl}/api/event`)
  const start = performance.now()
  await engine.listener.stop()
  // `stop` may wait a second for work under way. Staying below that shows that open event streams
  // don't use up the wait.
  expect(performance.now() - start).toBeLessThan(900)
  expect(await Promise.all(streams.map((stream) => stream.next()))).toEqual(Array(10).fill({ done: true }))
  // `text` resolves only when the body ends, so this also proves that the stream was closed.
  expect(await newer.text()).toContain("server.connected")
  expect(engine.server.url()).toBeUndefined()
})

it("a server that stops waits for a turn, but not for ever", async () => {
  await using engine = await openServer([[() => true, silence()]])
  const client = engine.clientIn(engine.folder())
  const sessionID = await create(client)
  // Turns a rejection into a value at once. It would otherwise count as unhandled while the test
  // waits for the server to stop.
  const answer = client.session.prompt({ sessionID, ...say("Hello") }).catch((error: unknown) => error)
  // Waits until the turn has reached the model, so that the stop really falls into its middle.
  const { outcome } = await engine.model.received(({ purpose }) => purpose === "turn")
  await engine.listener.stop()
  await answer
  // The model never answers, so the turn can end only by being given up.
  expect(await outcome).toBe("abandoned")
})

it("a port that is taken fails the start, unless any port will do", async () => {
  await using engine = await openServer()
  const { port } = engine.listener
  // A port that was asked for by number is not exchanged for another one.
  await expect(engine.server.listen({ hostname: "127.0.0.1", port })).rejects.toMatchObject({ code: "EADDRINUSE" })

  // A listener has `stop` but can't be disposed of, so this wraps it for `await using`.
  await using other = await engine.server.listen({ hostname: "127.0.0.1", port: 0 }).then((listener) => ({
    listener,
    [Symbol.asyncDispose]: () => listener.stop(),
  }))
  expect(other.listener.port).not.toBe(port)
  await engine.listener.stop()
  // Compares the very object: stopping the older listener must not clear the address of the newer
  // one.
  expect(engine.server.url()).toBe(other.listener.url)
  // Both listeners share their services, which have to outlive the first one.
  expect((await fetch(new URL("/global/health", other.listener.url))).status).toBe(200)
})

it("a server on an address of the newer kind tells it", async () => {
  await using engine = await openServer([], { hostname: "::1" })
  // The brackets keep the colons of the address apart from the port.
  expect(engine.listener.url.hostname).toBe("[::1]")
  expect((await fetch(new URL("/global/health", engine.listener.url))).status).toBe(200)
})

it("requests inside the process meet the same sessions", async () => {
  await using engine = await openServer([], { password: "secret" })
  // The password holds for requests inside the process too, as the 401 below shows.
  const { request } = engine.server.Default()
  // The name contains a percent sign, a space and a letter outside ASCII. Decoding it once too
  // often would turn `%20` into a space and lead to another folder.
  const directory = engine.folder({}, "a%20b ü")
  const headers = {
    authorization: `Basic ${Buffer.from("tessaret:secret").toString("base64")}`,
    "x-tessaret-directory": encodeURIComponent(directory),
  }
  expect((await request("/session", { method: "POST" })).status).toBe(401)
  const created = (await (await request("/session", { method: "POST", headers })).json()) as { readonly id: string }
  expect(created).toMatchObject({ directory })
  // The session's own directory counts, as it stands.
  const found = await fetch(`${engine.baseUrl}/session/${created.id}?directory=/elsewhere`, { headers })
  // Created inside the process and found over HTTP, so both ways see the same sessions.
  expect(await found.json()).toMatchObject({ id: created.id, directory })
  expect((await fetch(`${engine.baseUrl}/session/${created.id}`)).status).toBe(401)
})

it("a start inside the process that failed is tried again", async () => {
  let starts = 0
  // Numbers each attempt, so that the message tells a new start from a remembered failure.
  const fail = () => {
    throw new Error(`Start ${++starts} failed`)
  }
  const failing = Layer.effectDiscard(Effect.sync(fail))
  const services = Layer.provideMerge(engineServices([serverServices]), failing)
  // A memo map of its own keeps the failing layer apart from services that other tests share.
  const { request } = makeServer(services, Layer.makeMemoMapUnsafe()).Default()
  await expect(request("/global/health")).rejects.toThrow("Start 1 failed")
  // With the first failure kept, this would still say 1.
  await expect(request("/global/health")).rejects.toThrow("Start 2 failed")
})

it("traces don't show the password that an address holds", async () => {
  const spans: Array<Tracer.NativeSpan> = []
  // Builds ordinary spans but keeps hold of them, to read their attributes after the request.
  const tracer = Tracer.make({
    span: (options) => {
      const span = new Tracer.NativeSpan(options)
      spans.push(span)
      return span
    },
  })
  await using engine = await openServer([], { password: "secret", tracer })
  const token = Buffer.from("tessaret:secret").toString("base64")
  expect((await fetch(`${engine.baseUrl}/global/health?auth_token=${token}`)).status).toBe(200)
  // The attributes are a `Map`, which JSON would show as an empty object unless it is spread.
  const shown = JSON.stringify(spans.map(({ attributes }) => [...attributes]))
  // Proves that the address was recorded at all; without it the next check could pass on empty
  // traces.
  expect(shown).toContain("/global/health")
  expect(shown).not.toContain(token)
})

it("only pages that may call learn anything, and no cache mixes up their answers", async () => {
  await using engine = await openServer([], { password: "secret", cors: ["https://deck.example"] })
  // Gives the status, the origin that is let in and what caches must tell apart. By default it
  // asks as a browser does before the actual call.
  const ask = async (origin: string, method = "OPTIONS") => {
    const headers = { origin, "access-control-request-headers": "authorization", "accept-encoding": "gzip" }
    const { status, headers: answer } = await fetch(`${engine.baseUrl}/session`, { method, headers })
    return [status, answer.get("access-control-allow-origin"), answer.get("vary")]
  }
  const both = "Origin, Access-Control-Request-Headers"
  expect(await ask("https://deck.example")).toEqual([204, "https://deck.example", both])
  // The status is the same as for a page that may call. What stops the browser is the missing
  // permission.
  expect(await ask("https://stranger.example")).toEqual([204, null, both])
  // The refusal still names the origin, so the page may read that it lacks a password. A strange
  // page gets 403 instead, before the password comes into play.
  expect(await ask("https://deck.example", "POST")).toEqual([401, "https://deck.example", "Origin"])
  expect(await ask("https://stranger.example", "POST")).toEqual([403, null, "Origin"])
})

it("a changed configuration opens the directory anew", async () => {
  await using engine = await openServer()
  const directory = engine.folder()
  const client = engine.clientIn(directory)
  const events = await follow(client)
  const headers = { "x-tessaret-directory": encodeURIComponent(directory), "content-type": "application/json" }
  const change = JSON.stringify({ username: "Ada" })
  const changed = await fetch(`${engine.baseUrl}/config`, { method: "PATCH", headers, body: change })
  // The answer repeats the change alone, not the whole configuration.
  expect(await changed.text()).toBe(change)
  const misspelt = await fetch(`${engine.baseUrl}/global/config`, { method: "PATCH", headers, body: `{"modle":"a/b"}` })
  // An unknown key is refused, and the message names it.
  expect([misspelt.status, await misspelt.text()]).toEqual([400, expect.stringContaining("modle")])
  let last: Heard | undefined
  // Ends only because the server closes the stream with the directory. The last event is therefore
  // the one that announces it.
  for await (const event of events) last = event
  expect(last).toMatchObject({ type: "server.instance.disposed", properties: { directory } })
  // This request opens the directory again, now with the changed name.
  expect(await (await fetch(`${engine.baseUrl}/config`, { headers })).json()).toMatchObject({ username: "Ada" })
})

it("a configuration that can't be read says which file is at fault", async () => {
  await using engine = await openServer()
  // A lone brace is not valid JSON. Creating a session needs the folder's configuration and so
  // meets the error.
  const { error, response } = await engine.clientIn(engine.folder({ "tessaret.json": "{" })).session.create()
  expect([response.status, error?.body]).toMatchObject([400, { name: "ConfigJsonError" }])
})
