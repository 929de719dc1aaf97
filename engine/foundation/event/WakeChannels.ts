/** Tells the streams of an aggregate that something was committed to it. */
import { type Cause, Effect, Queue, type Scope } from "effect"

/** Holds one signal at most: it stands for every commit since the last one was taken. */
type WakeChannel = Queue.Queue<void, Cause.Done>

export interface WakeChannels {
  /** A channel for as long as the scope lives. Its first signal is there from the beginning. */
  readonly open: (aggregateID: string) => Effect.Effect<WakeChannel, never, Scope.Scope>
  readonly signal: (aggregateID: string) => void
}

/** When the scope closes, every channel ends. */
export const make: Effect.Effect<WakeChannels, never, Scope.Scope> = Effect.gen(function* () {
  const channels = new Map<string, Set<WakeChannel>>()

  const add = (aggregateID: string, channel: WakeChannel) => {
    channels.set(aggregateID, (channels.get(aggregateID) ?? new Set()).add(channel))
    return channel
  }
  const drop = (aggregateID: string, channel: WakeChannel) => {
    const open = channels.get(aggregateID)
    open?.delete(channel)
    if (open?.size === 0) channels.delete(aggregateID)
  }

  yield* Effect.addFinalizer(() =>
    Effect.forEach(
      [...channels.values()].flatMap((open) => [...open]),
      Queue.end,
    ),
  )
  return {
    open: (aggregateID) =>
      Effect.acquireRelease(
        Effect.map(Queue.sliding<void, Cause.Done>(1), (channel) => {
          Queue.offerUnsafe(channel, undefined)
          return add(aggregateID, channel)
        }),
        (channel) => Effect.andThen(Queue.shutdown(channel), () => Effect.sync(() => drop(aggregateID, channel))),
      ),
    signal: (aggregateID) => {
      for (const channel of channels.get(aggregateID) ?? []) Queue.offerUnsafe(channel, undefined)
    },
  }
})
