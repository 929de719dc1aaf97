import { setTimeout as pause } from "node:timers/promises"

/** In milliseconds. An engine that starts again listens after two or three seconds, unless the machine is busy. */
const PATIENCE = 15_000
const BETWEEN = 200

/**
 * Asks the engine, and if nobody listens, again: it may just be starting anew. A request that was refused like this has
 * reached nobody, so nothing happens twice.
 */
export const onceHeard = async <Answer>(ask: () => Promise<Answer>, patience = PATIENCE): Promise<Answer> => {
  const end = Date.now() + patience
  for (;;) {
    try {
      return await ask()
    } catch (failure) {
      if (!isUnheard(failure) || Date.now() > end) throw failure
      await pause(BETWEEN)
    }
  }
}

const isUnheard = (failure: unknown): boolean =>
  failure instanceof Error && ((failure as NodeJS.ErrnoException).code === "ECONNREFUSED" || isUnheard(failure.cause))
