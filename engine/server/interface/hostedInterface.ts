/**
 * The web interface that somebody hosts for this engine. It answers every path that no route takes, under a policy which
 * keeps its pages to scripts of their own.
 */
import { Config, Effect, Option, Stream } from "effect"
import * as Headers from "effect/http/Headers"
import * as HttpBody from "effect/http/HttpBody"
import * as HttpClient from "effect/http/HttpClient"
import * as HttpClientRequest from "effect/http/HttpClientRequest"
import type * as HttpClientResponse from "effect/http/HttpClientResponse"
import type { HttpMethod } from "effect/http/HttpMethod"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { pathOf } from "../requestAddress.ts"
import { policyFor } from "./contentPolicy.ts"

/** Without this address the engine shows the interface that came with it. */
export const interfaceAddress = Config.option(Config.URL("TESSARET_UI_URL")).pipe(Config.map(Option.getOrUndefined))

/** Of this connection, or of nobody else's concern. */
const kept = [
  "authorization",
  "connection",
  "content-length",
  "cookie",
  "host",
  "keep-alive",
  "origin",
  "proxy-authorization",
  "referer",
  "te",
  "trailer",
  "transfer-encoding",
  "upgrade",
  "x-tessaret-directory",
]

const ofAnswer = ["connection", "content-encoding", "content-length", "keep-alive", "set-cookie", "transfer-encoding"]

const bodyOf = ({ method, headers, stream }: HttpServerRequest) => {
  const isEmpty = method === "GET" || method === "HEAD" || !(headers["content-length"] || headers["transfer-encoding"])
  return isEmpty ? HttpBody.empty : HttpBody.stream(stream, headers["content-type"])
}

const answerOf = Effect.fnUntraced(function* (response: HttpClientResponse.HttpClientResponse) {
  const { status } = response
  const headers = Headers.removeMany(response.headers, ofAnswer)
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
    const response = yield* client.execute(
      HttpClientRequest.make(request.method as HttpMethod)(target, {
        headers: Headers.removeMany(request.headers, kept),
        body: bodyOf(request),
      }),
    )
    return yield* answerOf(response)
  }).pipe(Effect.orDie)
