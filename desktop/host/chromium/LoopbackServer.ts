import { createServer, type IncomingMessage, type RequestListener, type Server } from "node:http"
import type { AddressInfo } from "node:net"
import type { Duplex } from "node:stream"

/** A server that only this machine can reach. It starts when its address is first asked for. */
export class LoopbackServer {
  readonly #server: Server
  #address: Promise<string> | undefined

  /** Who takes it for a proxy is refused, unless there is a `tunnel`. */
  constructor(answer: RequestListener, tunnel?: (request: IncomingMessage, socket: Duplex) => void) {
    this.#server = createServer(answer)
    if (tunnel) this.#server.on("connect", tunnel)
  }

  /** "http://127.0.0.1:" and the port. */
  address(): Promise<string> {
    this.#address ??= new Promise((resolve, reject) => {
      this.#server.once("error", reject)
      this.#server.listen(0, "127.0.0.1", () => {
        resolve(`http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`)
      })
    })
    return this.#address
  }

  close(): void {
    this.#server.close()
    this.#server.closeAllConnections()
  }
}
