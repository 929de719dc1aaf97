import { createServer, type RequestListener, type Server } from "node:http"
import type { AddressInfo } from "node:net"

/** A server that only this machine can reach. It starts when its address is first asked for. */
export class LoopbackServer {
  readonly #server: Server
  #address: Promise<string> | undefined

  constructor(answer: RequestListener) {
    this.#server = createServer(answer)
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
