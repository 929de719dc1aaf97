/** When a server has said something on its own, and of which version of the file. */
import type { Pace } from "./Pace.ts"

/** Quiet for so long, and the server has said everything. */
export const DIAGNOSTICS_DEBOUNCE_MS = 150

interface Push {
  readonly at: number
  readonly version: number | undefined
}

export interface Wait {
  readonly path: string
  readonly version: number
  /** When the server was shown this version. */
  readonly after: number
  readonly until: number
  readonly signal: AbortSignal
  /** Resolves when the server has time for questions, which it hasn't while it looks at a file, or after so long. */
  readonly idle: (timeout: number) => Promise<void>
  /** It says what it finds piece by piece. */
  readonly inParts: boolean
}

export class Pushes {
  readonly #published = new Map<string, Push>()
  readonly #pace: Pace
  #next = Promise.withResolvers<void>()

  constructor(pace: Pace) {
    this.#pace = pace
  }

  received(path: string, version: number | undefined): void {
    this.#published.set(path, { at: Date.now(), version })
    this.#pace.heard(path)
    const { resolve } = this.#next
    this.#next = Promise.withResolvers()
    resolve()
  }

  /** When the server last spoke of this version. */
  #spokeAt({ path, version, after }: Wait): number | undefined {
    const push = this.#published.get(path)
    if (!push) return undefined
    const isFresh = push.version === undefined ? push.at >= after : push.version === version
    return isFresh ? push.at : undefined
  }

  /** Until the server says something, whatever it is, but no longer than to this time. */
  async #pause(time: number): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const timer = setTimeout(resolve, Math.max(0, time - Date.now()))
    await Promise.race([promise, this.#next.promise])
    clearTimeout(timer)
  }

  /** Resolves when the server has said all of this version. True if that was nothing. */
  async settled(wait: Wait): Promise<boolean> {
    const { version, after, until, signal, idle, inParts } = wait
    const occasion = version === 0 ? "opened" : "changed"
    const isOver = () => signal.aborted || Date.now() >= until
    const silentAt = Math.min(until, after + this.#pace.patienceFor(occasion))
    while (!isOver() && this.#spokeAt(wait) === undefined && Date.now() < silentAt) await this.#pause(silentAt)

    let quietSince = this.#spokeAt(wait)
    if (!isOver() && (quietSince === undefined || inParts)) {
      await idle(until - Date.now())
      quietSince = Date.now()
    }
    const quietUntil = () => Math.max(quietSince ?? 0, this.#spokeAt(wait) ?? 0) + DIAGNOSTICS_DEBOUNCE_MS
    while (!isOver() && Date.now() < quietUntil()) await this.#pause(quietUntil())

    // Only one that had time for questions has looked at the file.
    const wasSilent = !isOver() && this.#spokeAt(wait) === undefined
    if (wasSilent) this.#pace.keptSilent(occasion, Date.now() - after)
    return wasSilent
  }
}
