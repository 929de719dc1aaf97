import { Readable } from "node:stream"
import { Effect } from "effect"
import * as HttpClientRequest from "effect/http/HttpClientRequest"
import { assert, describe, it } from "vitest"
import type { LLMError } from "../LLMError.ts"
import { answering } from "../testing/answering.ts"
import * as RequestExecutor from "./RequestExecutor.ts"
import { rateLimitIn, retryAfterIn } from "./responseFacts.ts"

const run = <A>(effect: Effect.Effect<A, LLMError, RequestExecutor.Service>) =>
  Effect.runPromise(Effect.provide(effect, RequestExecutor.fetchLayer))

const execute = (request: HttpClientRequest.HttpClientRequest) =>
  RequestExecutor.Service.use((executor) => executor.execute(request))

const failureOf = (request: HttpClientRequest.HttpClientRequest, retries = 0) =>
  run(
    Effect.flip(execute(request)).pipe(Effect.provideService(RequestExecutor.CurrentRetries, retries)) as never,
  ) as unknown as Promise<LLMError>

describe("a refused request", () => {
  it.for([
    [400, "prompt is too long", "InvalidRequest", { classification: "context-overflow" }],
    [400, "Follow the safety rules. prompt is too long", "InvalidRequest", { classification: "context-overflow" }],
    [400, "no such field", "InvalidRequest", {}],
    [401, "", "Authentication", { kind: "invalid" }],
    [403, "", "Authentication", { kind: "insufficient-permissions" }],
    [408, "", "UnknownProvider", { status: 408 }],
    [429, '{"code": "insufficient_quota"}', "QuotaExceeded", {}],
    [429, "blocked for safety", "ContentPolicy", {}],
    [429, "slowly", "RateLimit", { retryAfterMs: 1500 }],
    [529, "overloaded", "ProviderInternal", { status: 529, retryAfterMs: 1500 }],
  ] as const)("%i %s counts as %s", async ([status, body, reason, facts]) => {
    await using server = await answering((response) => {
      response.writeHead(status, { "retry-after-ms": "1500", "x-request-id": "r1" }).end(body)
    })
    const error = await failureOf(HttpClientRequest.post(server.url))
    assert.deepInclude({ ...error.reason, _tag: error.reason._tag }, { _tag: reason, ...facts })
    assert.include(error.message, `HTTP ${status}${body && `: ${body}`}`)
    assert.strictEqual("http" in error.reason && error.reason.http?.requestId, "r1")
  })

  it("is sent again while its provider is busy, and tells the last failure", async () => {
    await using server = await answering((response) => {
      const isLast = server.asked.length > 2
      response.writeHead(isLast ? 200 : 503, { "retry-after": "0" }).end("hello")
    })
    const text = execute(HttpClientRequest.get(server.url)).pipe(
      Effect.flatMap((response) => Effect.orDie(response.text)),
    )
    assert.strictEqual(await run(text), "hello")
    assert.lengthOf(server.asked, 3)
    server.asked.length = 0
    assert.strictEqual((await failureOf(HttpClientRequest.get(server.url), 1)).reason._tag, "ProviderInternal")
    assert.lengthOf(server.asked, 2)
  })

  it("is told also if its provider never comes to an end", async () => {
    const pieces = Readable.from(
      (function* () {
        yield "No such model. "
        while (true) yield "Really. ".repeat(10_000)
      })(),
    )
    await using server = await answering((response) => void pieces.pipe(response.writeHead(404)))
    const { reason } = await failureOf(HttpClientRequest.post(server.url))
    assert.match(("http" in reason && reason.http?.body) || "", /^No such model/)
  })

  it("tells no secret that its provider repeats", async () => {
    const sent = ["sk/secret+one", "query-secret"]
    await using server = await answering((response) => {
      const told = {
        api_key: "body-secret",
        max_tokens: "12",
        said: `${sent.join(" ")} sk%2Fsecret%2Bone`,
      }
      response.writeHead(400, { "set-cookie": "a=body-secret" }).end(JSON.stringify(told))
    })
    const request = HttpClientRequest.post(`${server.url}/?key=query-secret&page=2`).pipe(
      HttpClientRequest.setHeaders({ authorization: "Bearer sk/secret+one", "x-api-key": "tok" }),
    )
    const told = JSON.stringify(await failureOf(request))
    for (const secret of [...sent, "sk%2Fsecret%2Bone", "body-secret"]) assert.notInclude(told, secret)
    assert.include(told, "page=2")
    assert.include(told, '\\"max_tokens\\":\\"12\\"')
  })
})

it("a request that gets no answer tells why, and where", async () => {
  const refused = await failureOf(HttpClientRequest.get("http://me:abcdef@127.0.0.1:1/?token=abcdef"))
  assert.deepInclude(refused.reason, { _tag: "Transport", kind: "TransportError" })
  assert.notInclude(JSON.stringify(refused), "abcdef")
  assert.match((await failureOf(HttpClientRequest.get("http://nowhere.invalid"))).message, /ENOTFOUND|EAI_AGAIN/)

  await using silent = await answering(() => {})
  const late = await Effect.runPromise(
    execute(HttpClientRequest.get(silent.url)).pipe(
      Effect.provideService(RequestExecutor.CurrentLimits, { headerTimeout: 50 }),
      Effect.flip,
      Effect.provide(RequestExecutor.fetchLayer),
    ),
  )
  assert.deepInclude(late.reason, { _tag: "Transport", kind: "Timeout" })
})

it.for([
  [{ "retry-after-ms": "-5", "retry-after": "2" }, 0],
  [{ "retry-after": "2" }, 2000],
  [{ "retry-after": "Thu, 01 Jan 1970 00:00:10 GMT" }, 9000],
  [{ "retry-after": "Thu, 01 Jan 1970 00:00:00 GMT" }, 0],
  [{ "retry-after": "soon" }, undefined],
  [{}, undefined],
] as const)("%o asks to wait for %s ms", ([headers, wait]) => {
  assert.strictEqual(retryAfterIn(headers, 1000), wait)
})

it("limits are filed under what they limit", () => {
  const headers = { "x-ratelimit-remaining-requests": "10", "anthropic-ratelimit-input-tokens-reset": "later" }
  const expected = { remaining: { requests: "10" }, reset: { "input-tokens": "later" } }
  assert.deepInclude(rateLimitIn(headers), expected)
  assert.isUndefined(rateLimitIn({ date: "now" }))
})
