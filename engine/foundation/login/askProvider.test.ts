import { Effect } from "effect"
import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { Readable } from "node:stream"
import { expect, it } from "vitest"
import { askProvider } from "./askProvider.ts"

it("hangs up on a provider whose answer doesn't end", async () => {
  const endless = function* () {
    while (true) yield Buffer.alloc(1_000_000, "a")
  }
  const server = createServer((_, response) => void Readable.from(endless()).pipe(response)).listen(0, "127.0.0.1")
  await once(server, "listening")
  const { port } = server.address() as AddressInfo
  const { message } = await Effect.runPromise(Effect.flip(askProvider(`http://127.0.0.1:${port}`)))
  expect(message).toBe(`Could not reach 127.0.0.1:${port}: The server's answer is too large`)
  await new Promise((closed) => server.close(closed))
})
