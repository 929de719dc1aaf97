/**
 * Waits for what a project needs from others while it opens: a registry, a company's server, a plugin's own code. Each has
 * its time, then the project goes on without it. What still hasn't come to an end keeps no other project waiting.
 */
import { Context, Effect, Fiber, Schema } from "effect"

/** The time that each has, in seconds. */
export const Patience = Context.Reference<number>("~tessaret/Patience", { defaultValue: () => 30 })

export class TookTooLong extends Schema.TaggedError<TookTooLong>()("TookTooLong", { seconds: Schema.Finite }) {
  override get message() {
    return `took longer than ${this.seconds} seconds`
  }
}

const overdue = new Map<string, TookTooLong>()

/** The work itself isn't stopped. `name` stands in the log; `key` tells apart what bears the same name. */
export const waitFor =
  (name: string, key = name) =>
  <A, E, R>(work: Effect.Effect<A, E, R>): Effect.Effect<A, E | TookTooLong, R> =>
    Effect.gen(function* () {
      const known = overdue.get(key)
      if (known) return yield* known
      const seconds = yield* Patience
      const fiber = yield* Effect.forkDetach(work, { startImmediately: true })
      const notice = Effect.delay(Effect.logInfo("waiting", { for: name }), `${seconds * 100} millis`)
      const giveUp = Effect.suspend(() => {
        const error = new TookTooLong({ seconds })
        overdue.set(key, error)
        fiber.addObserver(() => overdue.delete(key))
        return error
      })
      return yield* Fiber.join(fiber).pipe(
        Effect.raceFirst(Effect.andThen(notice, Effect.never)),
        Effect.timeoutOrElse({ duration: `${seconds} seconds`, orElse: () => giveUp }),
      )
    })
