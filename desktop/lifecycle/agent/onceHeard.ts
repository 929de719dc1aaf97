import { setTimeout as pause } from "node:timers/promises"
import { stopSignal } from "../workflow/ProjectWork.ts"

/** In milliseconds. An engine that starts again listens after two or three seconds, unless the machine is busy. */
const PATIENCE = 15_000
const BETWEEN = 200

/**
 * Asks the engine, and if nobody listens, again: it may just be starting anew. A request that was refused like this has
 * reached nobody, so nothing happens twice. Work that was stopped asks for nothing more.
 */
export const onceHeard = <Answer>(ask: () => Promise<Answer>, patience = PATIENCE): Promise<Answer> =>
  untilAnswered(ask, isUnheard, patience)

/** The same for questions that change nothing: an engine that dies over one is asked again too. */
export const onceAnswered = <Answer>(ask: () => Promise<Answer>): Promise<Answer> =>
  untilAnswered(ask, (failure) => isUnheard(failure) || hasCode(failure, lost), PATIENCE)

const untilAnswered = async <Answer>(
  ask: () => Promise<Answer>,
  mayAskAgain: (failure: unknown) => boolean,
  patience: number,
): Promise<Answer> => {
  const stopped = stopSignal()
  let end = Infinity
  for (;;) {
    stopped?.throwIfAborted()
    try {
      return await ask()
    } catch (failure) {
      // One that hangs can take long to be lost.
      end = Math.min(end, Date.now() + patience)
      if (!mayAskAgain(failure) || Date.now() >= end) throw failure
      await pause(BETWEEN)
    }
  }
}

const lost = ["ECONNRESET", "EPIPE", "UND_ERR_SOCKET"]

/** Whether no engine was there. */
export const isUnheard = (failure: unknown): boolean => hasCode(failure, ["ECONNREFUSED"])

const hasCode = (failure: unknown, codes: readonly string[]): boolean =>
  failure instanceof Error &&
  (codes.includes((failure as NodeJS.ErrnoException).code ?? "") || hasCode(failure.cause, codes))
