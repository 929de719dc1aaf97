import { once } from "node:events"
import { createServer, type IncomingMessage, type ServerResponse } from "node:http"
import type { AddressInfo } from "node:net"

/** A server on this machine that answers as the test says, and remembers what it was asked. */
export const answering = async (answer: (response: ServerResponse, request: IncomingMessage, body: string) => void) => {
  const asked: Array<{ readonly url: string; readonly headers: IncomingMessage["headers"]; readonly body: string }> = []
  const server = createServer(async (request, response) => {
    const body = (await request.setEncoding("utf8").toArray()).join("")
    asked.push({ url: request.url ?? "", headers: request.headers, body })
    answer(response, request, body)
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    asked,
    [Symbol.asyncDispose]: async () => {
      server.closeAllConnections()
      server.close()
      await once(server, "close")
    },
  }
}
