import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { expect, it, onTestFinished } from "vitest"
import { createUnreachableModelFinder } from "./createUnreachableModelFinder.ts"

it("an address is named while nobody answers there, and is asked again only after a while", async () => {
  const asked: unknown[] = []
  const server = createServer(({ method, url, headers }, response) => {
    asked.push([method, url, headers.authorization])
    // Its server refuses who has no key, and so it is there.
    response.writeHead(401).end()
  }).listen(0, "127.0.0.1")
  await once(server, "listening")
  onTestFinished(() => void server.close().closeAllConnections())
  const present = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  const absent = "http://127.0.0.1:9/v1"

  let baseUrl: string | undefined
  const find = createUnreachableModelFinder({ baseUrl: async () => baseUrl, lifetime: 60_000 })
  expect(await find()).toBeUndefined()
  baseUrl = absent
  expect([await find(), await find()]).toEqual([absent, absent])
  baseUrl = present
  expect([await find(), await find()]).toEqual([undefined, undefined])
  expect(asked).toEqual([["HEAD", "/v1/models", undefined]])
})
