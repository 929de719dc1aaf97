import { text } from "node:stream/consumers"
import { assert, describe, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { FetchHttpClient, HttpClient, HttpClientRequest } from "effect/http"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { type Answer, page, site } from "../testing/site.ts"
import { runnerCalls } from "./testing/runnerCalls.ts"
import * as WebFetchTool from "./WebFetchTool.ts"
import * as WebSearchConfig from "./WebSearchConfig.ts"
import * as WebSearchTool from "./WebSearchTool.ts"

const html = "<h1>A</h1><script>x</script><p>b</p>"

describe("a page of the web", () => {
  const pages = [
    ["text/html; charset=utf-8", html, {}, "# A\n\nb"],
    ["text/html", html, { format: "text" }, "Ab"],
    ["application/problem+json", "{}", {}, "{}"],
    ["application/x-yaml", "a: 1", {}, "a: 1"],
  ] as const
  it.effect.each(pages)("comes as text: %j", ([type, content, input, expected]) =>
    Effect.gen(function* () {
      const { url } = yield* site(page(type, content))
      const { call, wishes } = yield* runnerCalls([WebFetchTool.node])
      const { result, output } = yield* call("webfetch", { url, ...input })
      assert.strictEqual(result.value, expected)
      assert.deepInclude(output?.structured, { url, contentType: type })
      assert.deepStrictEqual(wishes(), [["webfetch", url]])
    }),
  )

  const others: ReadonlyArray<readonly [string, Answer]> = [
    ["a picture", page("image/png", "")],
    ["an archive", page("application/x-tar", "")],
    ["a long one", page("text/plain", "a".repeat(5 * 1024 * 1024 + 1))],
    ["none", (response) => response.writeHead(404).end()],
  ]
  it.effect.each(others)("is refused if it is %s", ([, answer]) =>
    Effect.gen(function* () {
      const { url } = yield* site(answer)
      const { call, asked } = yield* runnerCalls([WebFetchTool.node])
      for (const address of [url, "file:///etc/hosts", "nowhere"]) {
        const { result } = yield* call("webfetch", { url: address })
        assert.deepStrictEqual(result, { type: "error", value: `Unable to fetch ${address}` })
      }
      assert.lengthOf(asked, 1)
    }),
  )
})

describe("a search of the web", () => {
  /** Both services live on this machine. */
  const searching = Effect.fnUntraced(function* (answer: Answer, config: Partial<WebSearchConfig.Interface>) {
    const { url, requests } = yield* site(answer)
    const here = HttpClient.mapRequest(HttpClientRequest.setUrl(url))
    const client = Layer.effect(HttpClient.HttpClient, Effect.map(HttpClient.HttpClient, here))
    const none = { provider: undefined, enableExa: false, enableParallel: false }
    const settings = { ...none, exaApiKey: undefined, parallelApiKey: undefined, ...config }
    const { call, asked } = yield* runnerCalls(
      [WebSearchTool.node],
      {},
      {
        replacements: [
          [httpClient, Layer.provide(client, FetchHttpClient.layer)],
          [WebSearchConfig.node, Layer.succeed(WebSearchConfig.Service, settings)],
        ],
      },
    )
    return { call, asked, requests }
  })

  const found = (value: string) => JSON.stringify({ result: { content: [{ type: "text", text: value }] } })

  it.effect("gives what the chosen service found", () =>
    Effect.gen(function* () {
      const bodies: Array<unknown> = []
      const answer: Answer = async (response, request) => {
        bodies.push(JSON.parse(await text(request)))
        response.end(`data: ${found(bodies.length > 1 ? "" : "Found")}\n`)
      }
      const settings = { enableParallel: true, enableExa: true, parallelApiKey: "key" }
      const { call, asked, requests } = yield* searching(answer, settings)
      const { result, output } = yield* call("websearch", { query: "a" })
      assert.strictEqual(result.value, "Found")
      assert.deepStrictEqual(output?.structured, { provider: "parallel", text: "Found" })
      assert.strictEqual(requests[0]?.headers.authorization, "Bearer key")
      const { sessionID: session_id } = asked[0]!
      const args = { objective: "a", search_queries: ["a"], session_id }
      assert.deepInclude(bodies[0], { params: { name: "web_search", arguments: args } })
      assert.deepInclude(asked[0], { resources: ["a"], metadata: { query: "a", provider: "parallel" } })
      assert.match(String((yield* call("websearch", { query: "a" })).result.value), /^No search results found/)
    }),
  )

  it.effect("isn't made with wrong limits, and fails in one sentence", () =>
    Effect.gen(function* () {
      const { call, requests } = yield* searching(page("text/plain", found("a".repeat(256 * 1024))), {})
      const { result } = yield* call("websearch", { query: "a", numResults: 0 })
      assert.match(String(result.value), /^Invalid tool input: /)
      assert.lengthOf(requests, 0)
      const long = yield* call("websearch", { query: "a" })
      assert.deepStrictEqual(long.result, { type: "error", value: "Unable to search the web for a" })
    }),
  )
})
