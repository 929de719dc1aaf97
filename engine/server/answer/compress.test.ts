import { Effect } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { gunzipSync } from "node:zlib"
import { expect, it } from "vitest"
import { compress } from "./compress.ts"

const send = (
  request: string,
  response: HttpServerResponse.HttpServerResponse,
  accept = "deflate, gzip;q=0",
): Promise<HttpServerResponse.HttpServerResponse> => {
  const [method, url] = request.split(" ")
  const incoming = { method, url, headers: { "accept-encoding": accept } } as unknown as HttpServerRequest
  return Effect.runPromise(Effect.provideService(compress(Effect.succeed(response)), HttpServerRequest, incoming))
}

const answer = (length: number, contentType = "application/json", headers = {}) =>
  HttpServerResponse.text("x".repeat(length), { contentType, headers })

it("large texts are compressed, and come out as they were", async () => {
  const { headers, body } = await send("GET /session", answer(1024))
  expect([headers["content-encoding"], headers["content-type"]]).toEqual(["gzip", "application/json"])
  expect(body._tag === "Uint8Array" && gunzipSync(body.body).toString()).toBe("x".repeat(1024))
})

it("everything else is sent as it is", async () => {
  const cases: ReadonlyArray<[request: string, response: HttpServerResponse.HttpServerResponse, accept?: string]> = [
    ["GET /session", answer(1023)],
    ["HEAD /session", answer(1024)],
    ["GET /session", answer(1024), "br"],
    ["GET /event?directory=a", answer(1024)],
    ["POST /session/ses_1/prompt_async", answer(1024)],
    ["GET /file", answer(1024, "image/png")],
    ["GET /file", answer(1024, "text/event-stream; charset=utf-8")],
    ["GET /file", answer(1024, "text/plain", { "cache-control": "private, no-transform" })],
    ["GET /file", answer(1024, "text/plain", { "content-encoding": "br" })],
  ]
  for (const [request, response, accept] of cases) expect(await send(request, response, accept)).toBe(response)
  expect((await send("GET /file", answer(1024, "image/svg+xml"))).headers["content-encoding"]).toBe("gzip")
})
