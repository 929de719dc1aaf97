import { assert, it } from "@effect/vitest"
import { createServer as createWebServer } from "node:http"
import { createServer, type Server } from "node:net"
import type { AddressInfo } from "node:net"
import { text } from "node:stream/consumers"
import { afterEach, vi } from "vitest"
import { providerFetch } from "./providerFetch.ts"

const servers: Array<Server> = []
afterEach(() => {
  vi.unstubAllEnvs()
  for (const server of servers.splice(0)) server.close()
})

/** A proxy that answers every request itself, and remembers for which host it was asked. */
const openProxy = async (hosts: Array<string>) => {
  const replies = [
    () => Buffer.from([5, 0]),
    (request: Buffer) => {
      hosts.push(request.toString("latin1", 5, 5 + request[4]!))
      return Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0])
    },
    () => "HTTP/1.1 200 OK\r\ncontent-length: 2\r\nconnection: close\r\n\r\nhi",
  ]
  const server = createServer((socket) => {
    const left = [...replies]
    socket.on("data", (data) => void socket.write(left.shift()?.(data) ?? ""))
    socket.on("error", () => undefined)
  })
  servers.push(server)
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve))
  return `127.0.0.1:${(server.address() as AddressInfo).port}`
}

it.each(["socks5", "socks5h"])("a %s proxy finds the model's host", async (scheme) => {
  const hosts: Array<string> = []
  vi.stubEnv("HTTP_PROXY", `${scheme}://${await openProxy(hosts)}`)
  vi.stubEnv("http_proxy", "")
  vi.stubEnv("NO_PROXY", "")
  vi.stubEnv("no_proxy", "")
  const response = await providerFetch("http://model.invalid/v1")
  assert.strictEqual(await response.text(), "hi")
  assert.deepStrictEqual(hosts, ["model.invalid"])
})

it("a key stays with the host that it is for", async () => {
  const keys: Array<unknown> = []
  const server = createWebServer(({ url, headers }, response) => {
    keys.push([headers.host?.split(":")[0], headers["x-api-key"], headers["x-version"]])
    const next = { "/": "/there", "/there": `http://localhost:${port}/elsewhere` }[url ?? ""]
    response.writeHead(next ? 307 : 200, next ? { location: next } : {}).end()
  })
  servers.push(server)
  await new Promise<void>((resolve) => server.listen(0, resolve))
  const { port } = server.address() as AddressInfo
  const headers = { "x-api-key": "secret", "x-version": "1" }
  await providerFetch(`http://127.0.0.1:${port}`, { method: "POST", headers, body: "{}" })
  assert.deepStrictEqual(keys, [
    ["127.0.0.1", "secret", "1"],
    ["127.0.0.1", "secret", "1"],
    ["localhost", undefined, "1"],
  ])
})

it.each([
  [301, "/v1/chat", "POST {}"],
  [302, "/v1/chat", "POST {}"],
  [302, "http://localhost:PORT/login", "GET "],
])("a question that is sent on by %s to %s arrives there as %s", async (status, location, expected) => {
  const server = createWebServer(async (request, response) => {
    if (request.url !== "/chat") return void response.end(`${request.method} ${await text(request)}`)
    response.writeHead(status, { location: location.replace("PORT", String(port)) }).end()
  })
  servers.push(server)
  await new Promise<void>((resolve) => server.listen(0, resolve))
  const { port } = server.address() as AddressInfo
  const response = await providerFetch(`http://127.0.0.1:${port}/chat`, { method: "POST", body: "{}" })
  assert.strictEqual(await response.text(), expected)
})
