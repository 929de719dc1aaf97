/**
 * The web interface that somebody hosts for this engine. It answers every path that no route takes, under a policy which
 * keeps its pages to scripts of their own.
 */
import { Config, Effect, Option, Stream } from "effect"
import * as Headers from "effect/http/Headers"
import type * as HttpClient from "effect/http/HttpClient"
import type * as HttpClientResponse from "effect/http/HttpClientResponse"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { answeredHeaders, forwardedRequest } from "../forwarding.ts"
import { pathOf } from "../requestAddress.ts"
import { policyFor } from "./contentPolicy.ts"

/** Without this address the engine shows the interface that came with it. */
export const interfaceAddress = Config.option(Config.URL("TESSARET_UI_URL")).pipe(Config.map(Option.getOrUndefined))

const answerOf = Effect.fnUntraced(function* (response: HttpClientResponse.HttpClientResponse) {
  const { status } = response
  const headers = answeredHeaders(response)
  const contentType = headers["content-type"]
  const withPolicy = (policy: string) => ({
    status,
    headers: Headers.set(headers, "content-security-policy", policy),
    contentType,
  })
  if (!contentType?.includes("text/html")) {
    const body = Stream.catchCause(response.stream, () => Stream.empty)
    return HttpServerResponse.stream(body, withPolicy(policyFor()))
  }
  const html = yield* response.text
  return HttpServerResponse.text(html, withPolicy(policyFor(html)))
})

export const hostedInterface = (address: URL, client: HttpClient.HttpClient) =>
  Effect.gen(function* () {
    const request = yield* HttpServerRequest
    // A path that begins with two slashes would name another host.
    const target = new URL(address)
    target.pathname = `${address.pathname.replace(/\/$/, "")}/${pathOf(request.url).replace(/^\/+/, "")}`
    return yield* answerOf(yield* client.execute(forwardedRequest(request, target)))
  }).pipe(Effect.orDie)
