import { assert } from "@effect/vitest"
import { Cause, Effect, Exit } from "effect"

/** What a model reads of a call that fails. */
export const messageOf = <A, E, R>(call: Effect.Effect<A, E, R>) =>
  Effect.map(Effect.exit(call), (exit) =>
    Exit.isFailure(exit) ? (Cause.squash(exit.cause) as Error).message : assert.fail("it did not fail"),
  )
