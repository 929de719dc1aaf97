/*
 * Records the bytes of a scripted model's answer as they pass over HTTP, then replays them from
 * memory to see that reading does not depend on where they are cut. `record` wraps the real
 * executor, `replaying` takes its place, and `listen` runs the request against either. The answer
 * in one piece sets the measure: single bytes must give the same, and a shortened answer must
 * either fail or still hold the full message.
 */
import { Effect, Layer, Stream } from "effect"
import type { HttpClientResponse } from "effect/http/HttpClientResponse"
import { assert, it } from "vitest"
import { call, reasoning } from "../../testing/answers.ts"
import * as ScriptedModel from "../../testing/ScriptedModel.ts"
import * as RequestExecutor from "../http/RequestExecutor.ts"
import { LLMResponse } from "../LLMResponse.ts"
import type { LLMRequest } from "../LLMRequest.ts"
import { languages } from "../testing/languages.ts"
import { listen } from "../testing/listen.ts"
import { requestOf } from "../testing/plainRoute.ts"

/** Answers with these bytes, in these pieces. */
const replaying = (...pieces: ReadonlyArray<Uint8Array>) =>
  Layer.succeed(RequestExecutor.Service, {
    // Only `stream` is there, so reading anything else of the response would give undefined.
    execute: () => Effect.succeed({ stream: Stream.fromIterable(pieces) } as unknown as HttpClientResponse),
  })

/** The bytes of an answer as they come over the wire. */
const record = async (request: LLMRequest) => {
  const received: Array<Uint8Array> = []
  const recorder = Layer.effect(
    RequestExecutor.Service,
    Effect.map(RequestExecutor.Service, ({ execute }) => ({
      execute: (asked) =>
        Effect.map(execute(asked), ({ stream }) => {
          const heard = Stream.tap(stream, (bytes) => Effect.sync(() => received.push(bytes)))
          return { stream: heard } as unknown as HttpClientResponse
        }),
    })),
  )
  // The real executor is given to the recorder, which offers its own under the same service.
  await listen(request, Layer.provide(recorder, RequestExecutor.fetchLayer))
  return Buffer.concat(received)
}

const overHttp = languages.filter(({ route }) => route.transport.id === "http-json")

it.for(overHttp)("$route.id: an answer is the same however it is cut, and half of it is none", async (language) => {
  const { route, options: providerOptions } = language
  // "嗯" takes three bytes in UTF-8, so cutting into single bytes also tears characters apart.
  await using model = await ScriptedModel.open(() => [reasoning("嗯"), "你好", call("save", { a: "字" })])
  const request = requestOf(route.with({ endpoint: { baseURL: model.baseURL } }), { providerOptions })
  const bytes = await record(request)
  const whole = await listen(request, replaying(bytes))
  const { message } = LLMResponse.fromEvents(whole.events)!
  assert.strictEqual(message.content.length, 3)
  const crumbs = Array.from(bytes, (_, at) => bytes.subarray(at, at + 1))
  assert.deepStrictEqual(await listen(request, replaying(...crumbs)), whole)
  for (let at = 1; at < bytes.length; at += 1) {
    const { events, failure } = await listen(request, replaying(bytes.subarray(0, at)))
    // Cuts near the end may lose only bytes that carry nothing of the message, so success is
    // allowed, but only with all of it.
    if (!failure) assert.deepStrictEqual(LLMResponse.fromEvents(events)?.message, message, `ends at byte ${at}`)
  }
})
