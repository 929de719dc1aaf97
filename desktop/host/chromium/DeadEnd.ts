import { LoopbackServer } from "./LoopbackServer.ts"
import { windowOrigin } from "./pageAddress.ts"

/**
 * The proxy of the browser, which leads nowhere. Pages need only the application and this machine, which browsers reach
 * without a proxy, and what the browser would tell its maker by itself reaches nobody.
 */
export class DeadEnd {
  readonly #server = new LoopbackServer(
    (_, response) => void response.writeHead(403).end(),
    ({ url }, socket) => {
      socket.on("error", () => {})
      // The first window waits here for its page.
      if (url !== `${new URL(windowOrigin).host}:443`) socket.end("HTTP/1.1 403 Forbidden\r\n\r\n")
    },
  )

  address(): Promise<string> {
    return this.#server.address()
  }

  close(): void {
    this.#server.close()
  }
}
