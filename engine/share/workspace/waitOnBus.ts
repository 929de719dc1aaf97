import { Effect, Queue } from "effect"
import { type GlobalEvent, GlobalBus } from "../../foundation/event/GlobalBus.ts"

/**
 * Waits until the condition holds, and looks again after each event that concerns it. Fails when none has come for five
 * seconds.
 */
export const waitOnBus = <E>(
  holds: Effect.Effect<boolean>,
  concerns: (event: GlobalEvent) => boolean,
  tooLate: () => E,
): Effect.Effect<void, E> =>
  Effect.scoped(
    Effect.gen(function* () {
      if (yield* holds) return
      const news = yield* Queue.sliding<void>(1)
      const hear = (event: GlobalEvent) => void (concerns(event) && Queue.offerUnsafe(news, undefined))
      yield* Effect.acquireRelease(
        Effect.sync(() => GlobalBus.on("event", hear)),
        () => Effect.sync(() => GlobalBus.off("event", hear)),
      )
      const next = Effect.timeoutOrElse(Queue.take(news), {
        duration: "5 seconds",
        orElse: () => Effect.fail(tooLate()),
      })
      while (!(yield* holds)) yield* next
    }),
  )
