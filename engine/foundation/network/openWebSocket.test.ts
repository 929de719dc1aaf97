import { once } from "node:events"
import { createServer } from "node:http"
import { type AddressInfo, connect, createServer as createSilentServer, type Server } from "node:net"
import { afterEach, expect, it, vi } from "vitest"
import { WebSocketServer } from "ws"
import { openWebSocket } from "./openWebSocket.ts"

afterEach(() => vi.unstubAllEnvs())

const listening = async (server: Server) => {
  await once(server.listen(0, "127.0.0.1"), "listening")
  return (server.address() as AddressInfo).port
}

it("goes through the proxy for requests to the same server", async () => {
  const server = createServer()
  new WebSocketServer({ server }).on("connection", (socket) => socket.close(1000, "hello"))
  const passed: Array<string | undefined> = []
  const proxy = createServer().on("connect", ({ url }, client) => {
    passed.push(url)
    const [host, port] = url!.split(":")
    const target = connect(Number(port), host, () => client.write("HTTP/1.1 200 OK\r\n\r\n"))
    client.pipe(target)
    target.pipe(client)
  })
  const port = await listening(server)
  vi.stubEnv("NO_PROXY", "").stubEnv("no_proxy", "")
  vi.stubEnv("http_proxy", `http://127.0.0.1:${await listening(proxy)}`)
  const socket = await openWebSocket(`ws://127.0.0.1:${port}/`, {})
  expect(String((await once(socket, "close"))[1])).toBe("hello")
  expect(passed).toEqual([`127.0.0.1:${port}`])
  for (const one of [server, proxy]) one.close()
})

it("leaves a proxy that doesn't answer when it is given up", async () => {
  const proxy = createSilentServer()
  vi.stubEnv("NO_PROXY", "").stubEnv("no_proxy", "")
  vi.stubEnv("http_proxy", `http://127.0.0.1:${await listening(proxy)}`)
  const asked = once(proxy, "connection")
  const socket = await openWebSocket("ws://127.0.0.1:9/", {})
  const [connection] = await asked
  connection.resume()
  socket.terminate()
  await once(connection, "close")
  proxy.close()
})

it("doesn't wait for a proxy that speaks another language", async () => {
  vi.stubEnv("NO_PROXY", "").stubEnv("no_proxy", "").stubEnv("http_proxy", "socks5://127.0.0.1:9")
  await expect(openWebSocket("ws://127.0.0.1:9/", {})).rejects.toThrow("this kind of proxy")
})
