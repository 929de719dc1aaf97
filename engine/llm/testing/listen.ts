import { Effect, Layer, Stream } from "effect"
import * as RequestExecutor from "../http/RequestExecutor.ts"
import type { LLMError } from "../LLMError.ts"
import type { LLMEvent } from "../LLMEvent.ts"
import type { LLMRequest } from "../LLMRequest.ts"
import * as LLMClient from "../route/LLMClient.ts"
import * as WebSocketExecutor from "../transport/WebSocketExecutor.ts"

/** What arrives of an answer, and how it ends. */
export const listen = async (request: LLMRequest, executor = RequestExecutor.fetchLayer) => {
  const events: Array<LLMEvent> = []
  const hearing = Stream.runForEach(LLMClient.stream(request), (event) => Effect.sync(() => events.push(event)))
  const ending = Effect.match(hearing, { onSuccess: () => undefined, onFailure: (error: LLMError) => error })
  const layer = Layer.provide(LLMClient.layer, Layer.merge(executor, WebSocketExecutor.layer))
  const failure = await Effect.runPromise(Effect.provide(ending, layer))
  return { text: events.map((event) => (event.type === "text-delta" ? event.text : "")).join(""), events, failure }
}
