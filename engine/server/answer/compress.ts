/** Sends large texts in fewer bytes. Streams stay as they are, so that each piece reaches the client at once. */
import { promisify } from "node:util"
import { deflate, gzip } from "node:zlib"
import { Effect } from "effect"
import * as HttpBody from "effect/http/HttpBody"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { pathOf } from "../requestAddress.ts"

export const THRESHOLD_BYTES = 1024

const STREAMING_PATHS = ["/event", "/global/event"]

const STREAMING_POST_REGEX = /^\/session\/[^/]+\/(?:message|prompt_async)$/

const NO_TRANSFORM_REGEX = /(?:^|,)\s*no-transform\s*(?:,|$)/i

const compressible = [
  String.raw`text/(?!event-stream(?:[;\s]|$))[^;\s]+`,
  "application/(?:javascript|json|xml|xml-dtd|ecmascript|dart|postscript|rtf|tar|toml|vnd\\.dart|vnd\\.ms-fontobject" +
    "|vnd\\.ms-opentype|wasm|x-httpd-php|x-javascript|x-ns-proxy-autoconfig|x-sh|x-tar|x-www-form-urlencoded)",
  "font/(?:otf|ttf)",
  "image/(?:bmp|vnd\\.adobe\\.photoshop|vnd\\.microsoft\\.icon|vnd\\.ms-dds|x-icon|x-ms-bmp)",
  "message/rfc822",
  "model/gltf-binary",
  "x-shader/x-(?:fragment|vertex)",
  String.raw`[^;\s]+\+(?:json|text|xml|yaml)`,
]

const COMPRESSIBLE_CONTENT_TYPE_REGEX = new RegExp(`^\\s*(?:${compressible.join("|")})(?:[;\\s]|$)`, "i")

const encoders = { gzip: promisify(gzip), deflate: promisify(deflate) } as const

export const pickEncoding = (acceptEncoding = ""): keyof typeof encoders | undefined => {
  const accepted = acceptEncoding.toLowerCase()
  return (["gzip", "deflate"] as const).find((encoding) => accepted.includes(encoding))
}

const mayCompress = ({ method, url }: HttpServerRequest, { headers, body }: HttpServerResponse.HttpServerResponse) =>
  method !== "HEAD" &&
  !headers["content-encoding"] &&
  !headers["transfer-encoding"] &&
  body._tag === "Uint8Array" &&
  body.body.length >= THRESHOLD_BYTES &&
  !NO_TRANSFORM_REGEX.test(headers["cache-control"] ?? "") &&
  !STREAMING_PATHS.includes(pathOf(url)) &&
  !(method === "POST" && STREAMING_POST_REGEX.test(pathOf(url))) &&
  COMPRESSIBLE_CONTENT_TYPE_REGEX.test(body.contentType)

const compressed = (response: HttpServerResponse.HttpServerResponse, encoding: keyof typeof encoders) => {
  const { body } = response
  if (body._tag !== "Uint8Array") return Effect.succeed(response)
  return Effect.map(
    Effect.promise(() => encoders[encoding](body.body)),
    (bytes) =>
      response.pipe(
        HttpServerResponse.setBody(HttpBody.uint8Array(bytes, body.contentType)),
        HttpServerResponse.setHeader("content-encoding", encoding),
      ),
  )
}

export const compress = <E, R>(next: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) =>
  Effect.flatMap(HttpServerRequest, (request) =>
    Effect.flatMap(next, (response) => {
      const encoding = pickEncoding(request.headers["accept-encoding"])
      return encoding && mayCompress(request, response) ? compressed(response, encoding) : Effect.succeed(response)
    }),
  )
