/** Sends requests to providers. All that can go wrong with one comes back as an `LLMError` that holds no secret. */
import { Context, Effect, Layer, Random, Stream } from "effect"
import * as FetchHttpClient from "effect/http/FetchHttpClient"
import * as Headers from "effect/http/Headers"
import * as HttpClient from "effect/http/HttpClient"
import type { HttpClientRequest } from "effect/http/HttpClientRequest"
import type { HttpClientResponse } from "effect/http/HttpClientResponse"
import { boundedFetch, type Limits } from "../../foundation/network/boundedFetch.ts"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { makeGlobalNode } from "../../foundation/service/Node.ts"
import type { LLMError } from "../LLMError.ts"
import { clientError, statusError } from "./httpFailure.ts"

const MAX_RETRIES = 2
const BASE_DELAY_MS = 500
const MAX_DELAY_MS = 10_000

/** The limits of time that the provider at hand is configured with. */
export const CurrentLimits = Context.Reference<Limits>("@tessaret/LLM/Limits", { defaultValue: () => ({}) })

/** How often a request is sent again unseen. Whoever asks the model again himself sets 0. */
export const CurrentRetries = Context.Reference<number>("@tessaret/LLM/Retries", { defaultValue: () => MAX_RETRIES })

/** In place of the platform's, for providers that want to see each request. It may fail with an `LLMError` of its own. */
export const CurrentFetch = Context.Reference<typeof fetch | undefined>("@tessaret/LLM/Fetch", {
  defaultValue: () => undefined,
})

export interface Interface {
  /** Answers with a status of 400 or more are failures. */
  readonly execute: (request: HttpClientRequest) => Effect.Effect<HttpClientResponse, LLMError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/LLM/RequestExecutor") {}

/** Those who ask all at once shouldn't come back all at once. */
const retryDelay = ({ retryAfterMs }: LLMError, attempt: number): Effect.Effect<number> => {
  if (retryAfterMs !== undefined) return Effect.succeed(Math.min(retryAfterMs, MAX_DELAY_MS))
  const bound = (share: number) => Math.min(BASE_DELAY_MS * 2 ** attempt * share, MAX_DELAY_MS)
  return Effect.map(Random.nextBetween(bound(0.8), bound(1.2)), Math.round)
}

const retrying = <A>(once: Effect.Effect<A, LLMError>, retries: number, attempt = 0): Effect.Effect<A, LLMError> =>
  once.pipe(
    Effect.catch((error) => {
      if (!error.retryable || retries <= 0) return Effect.fail(error)
      const again = Effect.suspend(() => retrying(once, retries - 1, attempt + 1))
      return Effect.flatMap(retryDelay(error, attempt), (delay) => Effect.delay(again, delay))
    }),
  )

/** In characters, and in milliseconds. Both are plenty for a refusal, and some never come to their end. */
const LONGEST_REFUSAL = 1_000_000
const REFUSAL_PATIENCE = 5000

const readRefusal = ({ stream }: HttpClientResponse): Effect.Effect<string> =>
  Effect.suspend(() => {
    let text = ""
    const reading = Stream.runForEachWhile(Stream.decodeText(stream), (piece) =>
      Effect.sync(() => {
        text += piece
        return text.length < LONGEST_REFUSAL
      }),
    )
    return reading.pipe(
      Effect.timeout(REFUSAL_PATIENCE),
      Effect.ignore,
      Effect.map(() => text),
    )
  })

const make = (http: HttpClient.HttpClient): Interface => {
  const executeOnce = Effect.fnUntraced(function* (request: HttpClientRequest) {
    const redactedNames = yield* Headers.CurrentRedactedNames
    const fetch = boundedFetch(yield* CurrentLimits, yield* CurrentFetch)
    const response = yield* http.execute(request).pipe(
      Effect.provideService(FetchHttpClient.Fetch, fetch),
      // Our traces are none of the provider's business.
      Effect.provideService(HttpClient.TracerPropagationEnabled, false),
      Effect.mapError((error) => clientError(error, redactedNames)),
    )
    const { status, headers } = response
    if (status < 400) return response
    const body = yield* readRefusal(response)
    return yield* statusError({ request, status, headers, body }, redactedNames)
  })
  return {
    execute: Effect.fn("RequestExecutor.execute")(function* (request) {
      return yield* retrying(executeOnce(request), yield* CurrentRetries)
    }),
  }
}

export const layer = Layer.effect(Service, Effect.map(HttpClient.HttpClient, make))

export const fetchLayer = Layer.provide(layer, FetchHttpClient.layer)

export const node = makeGlobalNode({ service: Service, layer, deps: [httpClient] })
