/**
 * Has work under one key run one piece at a time, and work under different keys side by side. Not re-entrant: whoever
 * holds a key and asks for it again waits for ever.
 */
import { Effect, Semaphore } from "effect"

export interface KeyedMutex<K> {
  readonly withLock: (key: K) => <A, E, R>(body: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
  /** How many keys are held or waited for. */
  readonly size: Effect.Effect<number>
}

interface Entry {
  readonly lock: Semaphore.Semaphore
  users: number
}

export const makeUnsafe = <K = string>(): KeyedMutex<K> => {
  const entries = new Map<K, Entry>()

  const join = (key: K) => {
    const entry = entries.get(key) ?? { lock: Semaphore.makeUnsafe(1), users: 0 }
    entry.users++
    entries.set(key, entry)
    return entry
  }

  const leave = (key: K, entry: Entry) => {
    if (--entry.users === 0) entries.delete(key)
  }

  return {
    withLock: (key) => (body) =>
      Effect.acquireUseRelease(
        Effect.sync(() => join(key)),
        ({ lock }) => lock.withPermit(body),
        (entry) => Effect.sync(() => leave(key, entry)),
      ),
    size: Effect.sync(() => entries.size),
  }
}
