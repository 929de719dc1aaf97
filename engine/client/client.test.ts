import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"
import { text } from "node:stream/consumers"
import { Agent, getGlobalDispatcher, setGlobalDispatcher } from "undici"
import { expect, it } from "vitest"
import { createTessaretClient } from "./createTessaretClient.ts"
import { operation, requestOf } from "./Operation.ts"

const serve = async (answer: (request: IncomingMessage, response: ServerResponse) => unknown) => {
  const server = createServer(answer)
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const close = () => {
    server.close()
    server.closeAllConnections()
  }
  return { baseUrl, [Symbol.dispose]: close }
}

it("parameters find their place in path, query and body", () => {
  const all = { id: "a/b", list: ["x", "y z"], filter: { from: 1 }, name: "é", missing: undefined }
  const put = operation("PUT", "/thing/{id}", ["list", "filter"])
  expect(requestOf("http://h/", put, all)).toEqual({
    url: "http://h/thing/a%2Fb?list=x&list=y%20z&filter%5Bfrom%5D=1",
    method: "PUT",
    body: '{"name":"é"}',
  })
  expect(requestOf("http://h", operation("GET", "/thing/{id}"), { id: 1, name: "é" }).url).toBe(
    "http://h/thing/1?name=%C3%A9",
  )
})

it("requests carry their directory, and answers their data or their failure", async () => {
  using server = await serve(async (request, response) => {
    if (request.url === "/session/gone")
      return response.writeHead(404).end('{"name":"NotFound","data":{"message":"Gone"}}')
    if (request.url?.endsWith("/prompt_async")) return response.writeHead(204).end()
    response.end(JSON.stringify({ directory: request.headers["x-tessaret-directory"], body: await text(request) }))
  })
  const client = createTessaretClient({ baseUrl: server.baseUrl, directory: "/Übersicht 1" })
  const { data } = await client.session.create({ title: "Deck" })
  expect(data).toEqual({ directory: encodeURIComponent("/Übersicht 1"), body: '{"title":"Deck"}' })
  expect((await client.session.promptAsync({ sessionID: "s", parts: [] })).data).toEqual({})
  const { error, response } = await client.session.get({ sessionID: "gone" })
  expect([error?.message, response.status]).toEqual(["Gone", 404])
  await expect(client.session.get({ sessionID: "gone" }, { throwOnError: true })).rejects.toMatchObject({ status: 404 })
  const strict = createTessaretClient({ baseUrl: server.baseUrl, throwOnError: true })
  await expect(strict.session.get({ sessionID: "gone" })).rejects.toMatchObject({ status: 404 })
})

it("a client, or one call of it, may want only the data, and give parameters a form of their own", async () => {
  using server = await serve(async (request, response) => {
    if (request.url?.startsWith("/session/gone")) return response.writeHead(404).end("{}")
    response.end(JSON.stringify([request.url, await text(request)]))
  })
  const client = createTessaretClient({ baseUrl: server.baseUrl, responseStyle: "data", querySerializer: () => "q" })
  const bodySerializer = () => "b"
  expect(await client.session.create({ title: "Deck" }, { bodySerializer })).toEqual(["/session?q", "b"])
  expect(await client.session.get({ sessionID: "gone" })).toBeUndefined()
  const { response } = await client.session.get({ sessionID: "gone" }, { responseStyle: "fields" })
  expect(response.status).toBe(404)
})

it("an answer may take longer than the platform would wait", async () => {
  using server = await serve((_, response) => setTimeout(() => response.end("{}"), 2000))
  const usual = getGlobalDispatcher()
  const impatient = new Agent({ headersTimeout: 100 })
  setGlobalDispatcher(impatient)
  try {
    await expect(fetch(server.baseUrl)).rejects.toThrow("fetch failed")
    const client = createTessaretClient({ baseUrl: server.baseUrl })
    expect((await client.session.prompt({ sessionID: "s", parts: [] })).data).toEqual({})
  } finally {
    setGlobalDispatcher(usual)
    await impatient.close()
  }
})

it("events arrive whole, however they are cut, and a broken connection is made anew", async () => {
  const lastIds: unknown[] = []
  using server = await serve(async (request, response) => {
    lastIds.push(request.headers["last-event-id"])
    response.writeHead(200, { "content-type": "text/event-stream" })
    if (lastIds.length === 2) return response.end("data: last\n\n")
    for (const piece of ["retry: 1\nid: 7\r", '\ndata: {"name":\r\ndata: "É', '"}\r\n', "\r\n: quiet\n\n"]) {
      response.write(piece)
      await new Promise((resolve) => setTimeout(resolve, 20))
    }
    response.destroy()
  })
  const { stream } = await createTessaretClient({ baseUrl: server.baseUrl }).event.subscribe()
  const events: unknown[] = []
  for await (const event of stream) events.push(event)
  expect(events).toEqual([{ name: "É" }, "last"])
  expect(lastIds).toEqual([undefined, "7"])
})

it("a stream that is refused fails, and one that is aborted ends", async () => {
  using server = await serve((request, response) => {
    if (request.headers.authorization) response.writeHead(200).write("data: 1\n\n")
    else response.writeHead(401).end("Who are you?")
  })
  const follow = async (headers = {}, signal?: AbortSignal) => {
    const { stream } = await createTessaretClient({ baseUrl: server.baseUrl, headers }).event.subscribe(
      {},
      { ...(signal && { signal }) },
    )
    return stream
  }
  await expect((await follow()).next()).rejects.toThrow("Who are you?")
  const abort = new AbortController()
  const stream = await follow({ authorization: "Basic x" }, abort.signal)
  expect(await stream.next()).toEqual({ done: false, value: 1 })
  abort.abort()
  expect(await stream.next()).toEqual({ done: true, value: undefined })
})
