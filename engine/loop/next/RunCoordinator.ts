/**
 * Runs one drain at a time for each key. What comes in during a drain is taken up by a successor; whoever waits hears how the
 * last of them ended. The map changes in single steps, so nobody sees it half changed.
 */
import { Deferred, Effect, Exit, Fiber, FiberSet } from "effect"

interface Entry<E> {
  readonly done: Deferred.Deferred<void, E>
  /** Something came in that the drain under way may have missed. */
  pendingWake: boolean
  stopping: boolean
  /** Set before the drain begins. */
  owner: Fiber.Fiber<void>
}

export interface RunCoordinator<K, E> {
  readonly active: Effect.Effect<ReadonlySet<K>>
  readonly run: (key: K) => Effect.Effect<void, E>
  readonly wake: (key: K) => Effect.Effect<void>
  readonly interrupt: (key: K) => Effect.Effect<void>
}

export const make = Effect.fnUntraced(function* <K, E, R>({
  drain,
}: {
  /** With `force`, also when nothing waits. */
  readonly drain: (key: K, force: boolean) => Effect.Effect<void, E, R>
}) {
  const entries = new Map<K, Entry<E>>()
  // Drains belong to the coordinator, not to the request that starts them.
  const fork = yield* FiberSet.makeRuntime<R>()

  const start = (key: K, entry: Entry<E>, force: boolean) => {
    // The drain begins when its owner is known, and settles even if it was stopped before.
    const work = Effect.uninterruptibleMask((restore) =>
      Effect.flatMap(Effect.exit(restore(Effect.andThen(Effect.yieldNow, drain(key, force)))), (outcome) =>
        Effect.sync(() => settle(key, entry, outcome)),
      ),
    )
    entry.owner = fork(work)
  }

  const begin = (key: K, force: boolean) => {
    const entry = { done: Deferred.makeUnsafe<void, E>(), pendingWake: false, stopping: false } as Entry<E>
    entries.set(key, entry)
    start(key, entry, force)
    return entry
  }

  const settle = (key: K, entry: Entry<E>, outcome: Exit.Exit<void, E>) => {
    if (Exit.isSuccess(outcome) && entry.pendingWake && !entry.stopping) {
      entry.pendingWake = false
      start(key, entry, false)
      return
    }
    if (entry.pendingWake) begin(key, false)
    else entries.delete(key)
    Deferred.doneUnsafe(entry.done, outcome)
  }

  const run = (key: K): Effect.Effect<void, E> =>
    Effect.suspend(() => {
      const entry = entries.get(key)
      if (!entry) return Deferred.await(begin(key, true).done)
      const ended = Deferred.await(entry.done)
      return entry.stopping ? Effect.andThen(ended, run(key)) : ended
    })

  return {
    active: Effect.sync(() => new Set(entries.keys())),
    run,
    wake: (key) =>
      Effect.sync(() => {
        const entry = entries.get(key)
        if (entry) entry.pendingWake = true
        else begin(key, false)
      }),
    interrupt: (key) =>
      Effect.suspend(() => {
        const entry = entries.get(key)
        if (!entry) return Effect.void
        entry.stopping = true
        entry.pendingWake = false
        return Fiber.interrupt(entry.owner)
      }),
  } satisfies RunCoordinator<K, E>
})
