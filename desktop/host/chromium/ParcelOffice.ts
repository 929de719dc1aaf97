import { randomBytes, randomUUID } from "node:crypto"
import type { IncomingMessage, ServerResponse } from "node:http"
import { LoopbackServer } from "./LoopbackServer.ts"
import { pageOrigin } from "./pageAddress.ts"

const secretLength = 48

/** The parcels of one window's bridge script. */
export interface Mailbox {
  /** What the bridge script puts in front of all that it sends here. */
  readonly secret: string
  /** Keeps a parcel until the bridge script collects it by this id. */
  keep(parcel: Buffer): string
  /** For a page that is gone. */
  empty(): void
  close(): void
}

interface Box {
  readonly receive: (parcel: Buffer) => unknown
  readonly waiting: Map<string, Buffer>
}

/**
 * Where long messages between the host and the bridge scripts go. The debugging protocol takes a tenth of a second for
 * each megabyte, also for the body of a request to the pages' address; this way takes a few milliseconds.
 */
export class ParcelOffice {
  readonly #boxes = new Map<string, Box>()
  readonly #server = new LoopbackServer((request, response) => void this.#serve(request, response))

  address(): Promise<string> {
    return this.#server.address()
  }

  /** The bridge script sends nothing more until the receiver is done. */
  open(receive: (parcel: Buffer) => unknown): Mailbox {
    const secret = randomBytes(secretLength / 2).toString("hex")
    const waiting = new Map<string, Buffer>()
    this.#boxes.set(secret, { receive, waiting })
    return {
      secret,
      keep(parcel) {
        const id = randomUUID()
        waiting.set(id, parcel)
        return id
      },
      empty: () => waiting.clear(),
      close: () => void this.#boxes.delete(secret),
    }
  }

  close(): void {
    this.#server.close()
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      response.setHeader("access-control-allow-origin", pageOrigin)
      const parcel = await this.#read(request)
      if (!parcel) return void response.writeHead(403).end()
      const { box, content } = parcel
      if (request.url === "/collect") return handOver(box, content.toString(), response)
      await box.receive(content)
      response.writeHead(204).end()
    } catch {
      // The page went away while it sent.
      response.destroy()
    }
  }

  /** Any program of the machine can connect. Of one that doesn't begin with a secret, nothing more is read. */
  async #read(request: IncomingMessage): Promise<{ readonly box: Box; readonly content: Buffer } | undefined> {
    const chunks: Buffer[] = []
    let box: Box | undefined
    for await (const chunk of request.iterator({ destroyOnReturn: false })) {
      chunks.push(chunk as Buffer)
      if (box) continue
      const start = Buffer.concat(chunks).toString("latin1", 0, secretLength)
      box = this.#boxes.get(start)
      if (!box && start.length === secretLength) return undefined
    }
    return box && { box, content: Buffer.concat(chunks).subarray(secretLength) }
  }
}

const handOver = ({ waiting }: Box, id: string, response: ServerResponse) => {
  const parcel = waiting.get(id)
  waiting.delete(id)
  response.writeHead(parcel ? 200 : 404).end(parcel)
}
