import { once } from "node:events"
import { createServer } from "node:http"
import { type AddressInfo, connect } from "node:net"
import { afterEach, assert, beforeEach, describe, it, vi } from "vitest"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"
import { normalizeHeaders } from "../../provider/normalizeHeaders.ts"
import { providerFetch } from "./providerFetch.ts"
import { getProxyForUrl } from "./ProxyEnv.ts"

const names = ["http_proxy", "https_proxy", "all_proxy", "no_proxy"]

beforeEach(() => names.forEach((name) => [name, name.toUpperCase()].forEach((form) => vi.stubEnv(form, undefined))))
afterEach(() => void vi.unstubAllEnvs())

const proxyFor = (url: string, environment: Readonly<Record<string, string>>) => {
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value)
  return getProxyForUrl(url)
}

describe("the proxy of an address", () => {
  it.for([
    ["https://a.com", { HTTPS_PROXY: "proxy:8080" }, "https://proxy:8080"],
    ["https://a.com", { https_proxy: "http://small", HTTPS_PROXY: "http://capital" }, "http://small"],
    ["https://a.com", { https_proxy: "", HTTPS_PROXY: "http://capital" }, "http://capital"],
    ["http://a.com", { HTTPS_PROXY: "http://proxy" }, undefined],
    ["ws://a.com", { ALL_PROXY: "http://proxy" }, "http://proxy"],
    ["no address", { ALL_PROXY: "http://proxy" }, undefined],
  ] as const)("%s under %o is %s", ([url, environment, proxy]) => {
    assert.strictEqual(proxyFor(url, environment), proxy)
  })

  it.for([
    ["*", "https://a.com", true],
    ["a.com:8080", "https://a.com:8080", true],
    ["a.com:8080", "https://a.com", false],
    ["a.com:443", "https://a.com", true],
    ["b.com, A.com", "https://a.com", true],
    ["a.com", "https://sub.a.com", false],
    ["*.a.com", "https://deep.sub.a.com", true],
    [".a.com", "https://sub.a.com", true],
    ["*.a.com", "https://a.com", false],
    ["::1", "http://[::1]:4096", true],
    ["[::1]:80", "http://[::1]:4096", false],
  ] as const)("with the exception %s, %s is reached directly: %s", ([exceptions, url, direct]) => {
    assert.strictEqual(proxyFor(url, { all_proxy: "http://proxy", NO_PROXY: exceptions }) === undefined, direct)
  })
})

describe("requests to providers", () => {
  it("go through the proxy of the environment, except where it says otherwise", async () => {
    await using model = await ScriptedModel.open(() => "Hello")
    const tunnels: Array<string> = []
    const proxy = createServer().on("connect", ({ url = "" }, socket) => {
      tunnels.push(url)
      const { hostname, port } = new URL(`http://${url}`)
      const target = connect(Number(port), hostname, () => socket.write("HTTP/1.1 200 OK\r\n\r\n"))
      target.pipe(socket)
      socket.pipe(target)
      for (const end of [target, socket]) end.on("error", () => [target, socket].forEach((each) => each.destroy()))
    })
    proxy.listen(0, "127.0.0.1")
    await once(proxy, "listening")
    try {
      vi.stubEnv("http_proxy", `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`)
      const { host } = new URL(model.baseURL)
      for (const exceptions of ["", "127.0.0.1"]) {
        vi.stubEnv("no_proxy", exceptions)
        const response = await providerFetch(new Request(`${model.baseURL}/models`))
        assert.strictEqual(response.status, 200)
        await response.text()
      }
      assert.deepStrictEqual(tunnels, [host])
    } finally {
      proxy.close()
    }
  })
})

describe("headers", () => {
  it("have names in lower case, of which the later counts", () => {
    const record = { "Content-Type": "a", "content-type": "b", "X-None": undefined, "X-Null": null }
    assert.deepStrictEqual(normalizeHeaders(record), { "content-type": "b" })
    assert.deepStrictEqual(normalizeHeaders(new Headers({ "X-One": "1" })), { "x-one": "1" })
    assert.deepStrictEqual(
      normalizeHeaders([
        ["A", "1"],
        ["a", "2"],
      ]),
      { a: "2" },
    )
    assert.deepStrictEqual(normalizeHeaders(), {})
  })
})
