import { Effect, Stream } from "effect"
import type { LLMEvent } from "../../llm/LLMEvent.ts"
import type { StreamInput } from "./StreamInput.ts"

const note = (event: LLMEvent) =>
  event.type === "step-finish"
    ? Effect.annotateCurrentSpan({
        "gen_ai.response.finish_reason": event.reason,
        "gen_ai.usage.input_tokens": event.usage?.inputTokens,
        "gen_ai.usage.output_tokens": event.usage?.outputTokens,
      })
    : Effect.void

/** The same answer, with a span for the collector: who answered whom, for how long, and what it took. None of the words. */
export const recorded = <E>(answer: Stream.Stream<LLMEvent, E>, { model, sessionID }: StreamInput, userId: string) =>
  answer.pipe(
    Stream.tap(note),
    Stream.withSpan("session.llm", {
      attributes: {
        "session.id": sessionID,
        "user.id": userId,
        "gen_ai.provider.name": model.providerID,
        "gen_ai.request.model": model.id,
      },
    }),
  )
