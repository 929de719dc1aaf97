import { setTimeout as pause } from "node:timers/promises"

/** Asks until there is an answer. */
export const until = async <Value>(
  ask: () => Value | undefined | false | Promise<Value | undefined | false>,
  complaint: () => string = () => "It did not happen in time",
  patience = 30_000,
): Promise<Value> => {
  for (const end = Date.now() + patience; Date.now() < end; await pause(20)) {
    const answer = await ask()
    if (answer) return answer
  }
  throw new Error(complaint())
}
