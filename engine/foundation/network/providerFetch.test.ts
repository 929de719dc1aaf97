import { assert, it } from "@effect/vitest"
import { createServer, type Server } from "node:net"
import type { AddressInfo } from "node:net"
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
