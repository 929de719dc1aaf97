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

it("an address stays named while it is asked again, and is forgotten with the settings", async () => {
  const { promise: silence } = Promise.withResolvers<Response>()
  const answers = [Promise.reject(new Error("refused")), silence]
  let baseUrl = "https://api.acme.example/v1"
  const find = createUnreachableModelFinder({
    baseUrl: async () => baseUrl,
    fetch: () => answers.shift()!,
    lifetime: -1,
  })
  expect([await find(), await find()]).toEqual([baseUrl, baseUrl])
  baseUrl = "https://api.acme.example/v2"
  answers.push(Promise.resolve(new Response(null, { status: 404 })))
  expect(await find()).toBeUndefined()
})
