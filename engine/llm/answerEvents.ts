import type { TextStreamPart, ToolSet } from "ai"
import { Cause, Effect, Stream } from "effect"
import { isReadonlyArrayNonEmpty, type NonEmptyReadonlyArray } from "effect/Array"
import type { LLMEvent } from "./LLMEvent.ts"
import { adapterState, toLLMEvents } from "./toLLMEvents.ts"

type Answer = ReadableStream<TextStreamPart<ToolSet>>

const readerOf = (answer: Answer) =>
  Effect.acquireRelease(
    Effect.sync(() => answer.getReader()),
    // Whoever stops reading doesn't wait for tools that the answer still waits for.
    (reader) => Effect.sync(() => void reader.cancel().catch(() => {})),
  )

/**
 * An answer of the model SDK as the events of this library, each as soon as it is there. Answers come in thousands of parts,
 * so a part takes a single pause of the reader's fiber, and passes no operators on its way.
 */
export const answerEvents = (answer: Answer, asError: (thrown: unknown) => Error): Stream.Stream<LLMEvent, unknown> =>
  Stream.unwrap(
    Effect.map(readerOf(answer), (reader) => {
      const state = adapterState()
      const next = Effect.callback<ReadonlyArray<LLMEvent>, unknown>((resume) => {
        reader.read().then(
          ({ done, value }) => resume(done ? Cause.done() : Effect.suspend(() => toLLMEvents(state, value))),
          (thrown: unknown) => resume(Effect.fail(asError(thrown))),
        )
      })
      const some: Effect.Effect<NonEmptyReadonlyArray<LLMEvent>, unknown> = Effect.filterOrElse(
        next,
        isReadonlyArrayNonEmpty,
        () => some,
      )
      return Stream.fromPull(Effect.succeed(some))
    }),
  )
