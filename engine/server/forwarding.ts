/** What goes on to another server, and what comes back from it. */
import * as Headers from "effect/http/Headers"
import * as HttpBody from "effect/http/HttpBody"
import * as HttpClientRequest from "effect/http/HttpClientRequest"
import type * as HttpClientResponse from "effect/http/HttpClientResponse"
import type { HttpMethod } from "effect/http/HttpMethod"
import type { HttpServerRequest } from "effect/http/HttpServerRequest"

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

export const forwardedRequest = (
  request: HttpServerRequest,
  target: URL,
  more: Readonly<Record<string, string>> = {},
) =>
  HttpClientRequest.make(request.method as HttpMethod)(target, {
    headers: Headers.setAll(Headers.removeMany(request.headers, kept), more),
    body: bodyOf(request),
  })

export const answeredHeaders = ({ headers }: HttpClientResponse.HttpClientResponse) =>
  Headers.removeMany(headers, ofAnswer)
