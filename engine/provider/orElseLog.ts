import { Cause, Effect } from "effect"
import { errorWithCauses } from "../foundation/error/errorFormat.ts"
import { unwrap } from "./refineRejection.ts"

/** Writes down why something failed and goes on with what is left. */
export const orElseLog =
  <B>(message: string, facts: object, rest: B) =>
  <A, E, R>(work: Effect.Effect<A, E, R>): Effect.Effect<A | B, never, R> =>
    Effect.catchCause(work, (cause) => {
      if (Cause.hasInterruptsOnly(cause)) return Effect.interrupt
      return Effect.as(
        Effect.logError(message, { ...facts, error: errorWithCauses(unwrap(Cause.squash(cause))) }),
        rest,
      )
    })
