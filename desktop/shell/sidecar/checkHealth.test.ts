/*
 * Tests checkHealth against a local HTTP server that gives prepared answers and records each
 * request. The recorded paths and headers show which routes were tried, in which order, and
 * whether the password went along. A second test covers addresses where no request can succeed.
 */
import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { expect, it } from "vitest"
import { checkHealth } from "./checkHealth.ts"

// A success ends the search, so 200 leads to one request. In the last case a redirect counts as a
// failure and isn't followed, or "/elsewhere" would be among the requests.
it.each([
  { statuses: [200, 404], password: "sëcret:1", healthy: true, requests: 1 },
  { statuses: [404, 200], password: "sëcret:1", healthy: true, requests: 2 },
  { statuses: [302, 401], password: "", healthy: false, requests: 2 },
])("answers of $statuses are healthy: $healthy", async ({ statuses, password, healthy, requests }) => {
  const seen: unknown[] = []
  await using server = createServer(({ url, headers }, response) => {
    // push answers the new length, so less one it is the index of this request's status.
    const status = statuses[seen.push([url, headers.authorization]) - 1] ?? 500
    response.writeHead(status, { location: "/elsewhere" }).end("body")
  }).listen(0, "127.0.0.1")
  // Port 0 lets the system choose, and the port is known only once the server listens.
  await once(server, "listening")
  // The path is there to be dropped: the routes start at the root.
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/some/path`
  expect(await checkHealth(url, password)).toBe(healthy)
  // The colon and the "ë" check that the password is encoded whole and as UTF-8. An empty password
  // sends no header.
  const authorization = password ? `Basic ${Buffer.from("tessaret:sëcret:1").toString("base64")}` : undefined
  const routes = ["/api/health", "/global/health"].map((route) => [route, authorization])
  expect(seen).toEqual(routes.slice(0, requests))
})

it("no server and no address are not healthy", async () => {
  // The first fails on connecting; the other two are turned down before any request, as no URL and
  // as the wrong protocol.
  const urls = ["http://127.0.0.1:2", "not an address", "file:///etc"]
  expect(await Promise.all(urls.map((url) => checkHealth(url, "x")))).toEqual([false, false, false])
})
