import { Clock, Effect } from "effect"

/** How often the state of a running tool is stored. */
const INTERVAL = 250

export interface Paced<A> {
  readonly report: (value: A) => Effect.Effect<void>
  /** Stores at once what still waits. */
  readonly flush: Effect.Effect<void>
}

/**
 * Stores the first report at once, and then the latest one every quarter of a second: a program that writes much would
 * otherwise have its whole output stored for every line of it.
 */
export const paced = <A>(
  store: (value: A) => Effect.Effect<unknown>,
  later: (work: Effect.Effect<void>) => unknown,
): Paced<A> => {
  let waiting: readonly [A] | undefined
  let isDue = false
  let last = -Infinity

  const flush = Effect.gen(function* () {
    if (!waiting) return
    const [value] = waiting
    waiting = undefined
    last = yield* Clock.currentTimeMillis
    yield* store(value)
  })

  const flushWhenDue = Effect.fnUntraced(function* (wait: number) {
    yield* Effect.sleep(wait)
    isDue = false
    yield* flush
  })

  return {
    flush,
    report: Effect.fnUntraced(function* (value) {
      waiting = [value]
      const wait = last + INTERVAL - (yield* Clock.currentTimeMillis)
      if (wait <= 0) return yield* flush
      if (isDue) return
      isDue = true
      later(flushWhenDue(wait))
    }),
  }
}
