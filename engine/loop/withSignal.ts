import { Effect } from "effect"

/** Gives work a signal that fires when the work is interrupted. */
export const withSignal = <A, E, R>(work: (abort: AbortSignal) => Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
  Effect.suspend(() => {
    const controller = new AbortController()
    return Effect.onInterrupt(work(controller.signal), () => Effect.sync(() => controller.abort()))
  })
