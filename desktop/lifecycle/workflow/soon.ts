import { setTimeout as pause } from "node:timers/promises"

/** In milliseconds. */
const PATIENCE = 5_000

/** Nobody who stops something waits longer for an engine that hangs. It finds the request when it goes on. */
export const soon = <Answer>(answer: Promise<Answer>, otherwise: Answer): Promise<Answer> =>
  Promise.race([answer, pause(PATIENCE, otherwise, { ref: false })])
