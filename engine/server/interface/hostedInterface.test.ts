import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { text } from "node:stream/consumers"
import { expect, it } from "vitest"
import { openServer } from "../testing/openServer.ts"

it("paths without a route show the hosted interface, which learns no secret", async () => {
  const seen: Array<unknown> = []
  await using host = createServer(async (request, response) => {
    const { method, url, headers } = request
    seen.push([method, url, headers.authorization, headers.accept, await text(request)])
    const isPage = url === "/app/"
    response.setHeader("set-cookie", "a=b")
    response.setHeader("content-type", isPage ? "text/html" : "text/css")
    response.end(isPage ? "<script>alert(1)</script><script src='a.js'></script>" : "p {}")
  }).listen(0, "127.0.0.1")
  await once(host, "listening")
  const address = `http://127.0.0.1:${(host.address() as AddressInfo).port}/app`
  await using engine = await openServer([], { password: "secret", environment: { TESSARET_UI_URL: address } })
  const authorization = `Basic ${Buffer.from("tessaret:secret").toString("base64")}`
  const get = (path: string, init = {}) =>
    fetch(engine.baseUrl + path, { headers: { authorization, accept: "text/x" }, ...init })

  const page = await get("/?auth_token=")
  expect(page.headers.get("content-security-policy")).toMatch(/script-src 'self' 'wasm-unsafe-eval' 'sha256-[^' ]+';/)
  expect([page.headers.get("set-cookie"), await page.text()]).toEqual([null, expect.stringContaining("alert")])
  expect(await (await get("//elsewhere/a.css", { method: "POST", body: "é" })).text()).toBe("p {}")
  expect((await fetch(engine.baseUrl)).status).toBe(401)
  expect(seen).toEqual([
    ["GET", "/app/", undefined, "text/x", ""],
    ["POST", "/app/elsewhere/a.css", undefined, "text/x", "é"],
  ])
})
