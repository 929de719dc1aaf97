import { Cause, Effect, Stream } from "effect"

/**
 * Ends a stream with its last item, also if the other side forgets to. It gets `patience` milliseconds for it: a connection
 * that was read to its end can be used again.
 */
export const untilLast = <A, E, R>(
  items: Stream.Stream<A, E, R>,
  isLast: (item: A) => boolean,
  patience: number,
): Stream.Stream<A, E, R> =>
  Stream.transformPull(items, (pull) =>
    Effect.sync(() => {
      let hasEnded = false
      const leave = pull.pipe(Effect.forever, Effect.timeout(patience), Effect.exit, Effect.andThen(Cause.done()))
      const next = Effect.map(pull, (chunk) => {
        const last = chunk.findIndex(isLast)
        hasEnded = last !== -1
        return hasEnded ? (chunk.slice(0, last + 1) as never) : chunk
      })
      return Effect.suspend(() => (hasEnded ? leave : next))
    }),
  )
