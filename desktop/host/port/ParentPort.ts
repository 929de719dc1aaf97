import type { Events } from "./Events.ts"

/** The other end of a `UtilityProcess`, in the process itself. */
export interface ParentPort extends Events<{ message: [message: unknown] }> {
  postMessage(message: unknown): void
}
