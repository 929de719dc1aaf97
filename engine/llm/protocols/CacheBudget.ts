import { Effect } from "effect"
import type { CacheHint } from "../CachePolicy.ts"

/** As many marks as Claude takes in one request, wherever it is asked. The latest hints go without one. */
const MOST_BREAKPOINTS = 4

export class CacheBudget {
  #used = 0
  dropped = 0

  /** Whether there is a mark for this hint. */
  grants(hint: CacheHint | undefined): hint is CacheHint {
    if (!hint) return false
    const isLeft = this.#used < MOST_BREAKPOINTS
    if (isLeft) this.#used += 1
    else this.dropped += 1
    return isLeft
  }
}

export const warnDropped = (label: string, { dropped }: CacheBudget) =>
  dropped === 0
    ? Effect.void
    : Effect.logWarning(
        `${label}: dropped ${dropped} cache breakpoint(s); the API allows at most ${MOST_BREAKPOINTS} per request.`,
      )
