import { setTimeout as pause } from "node:timers/promises"
import { stopSignal } from "../workflow/ProjectWork.ts"

/** In milliseconds. An engine that starts again listens after two or three seconds, unless the machine is busy. */
const PATIENCE = 15_000
const BETWEEN = 200

/**
 * Asks the engine, and if nobody listens, again: it may just be starting anew. A request that was refused like this has
 * reached nobody, so nothing happens twice. Work that was stopped asks for nothing more.
 */
export const onceHeard = async <Answer>(ask: () => Promise<Answer>, patience = PATIENCE): Promise<Answer> => {
  const end = Date.now() + patience
  const stopped = stopSignal()
  for (;;) {
    stopped?.throwIfAborted()
    try {
      return await ask()
    } catch (failure) {
      if (!isUnheard(failure) || Date.now() > end) throw failure
      await pause(BETWEEN)
    }
  }
}

/** Whether no engine was there. */
export const isUnheard = (failure: unknown): boolean =>
  failure instanceof Error && ((failure as NodeJS.ErrnoException).code === "ECONNREFUSED" || isUnheard(failure.cause))
