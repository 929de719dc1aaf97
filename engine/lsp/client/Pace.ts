/** How long a server's silence has to last before it counts as an answer: in proportion to how fast it answers. */

/** Servers themselves wait a moment for more changes to come. */
const shortest = 400
/** Some wait for a whole second. Which ones is known only when they have said something of a change. */
const shortestGuess = 1200
/** For one that has never said anything: almost all the time there is. */
const longestGuess = 4000
/** No look takes so much longer than the one before. */
const mostVariation = 500

type Occasion = "opened" | "changed"

export class Pace {
  /** In milliseconds, as long as nothing is measured. */
  readonly #guess: Record<Occasion, number> = { opened: longestGuess, changed: longestGuess }
  /** What it takes to look at a change. */
  #usual: number | undefined
  #answeredAt = 0
  #isLost = false
  #shown: { readonly path: string; readonly at: number; readonly occasion: Occasion } | undefined

  patienceFor(occasion: Occasion): number {
    if (occasion === "opened" || this.#usual === undefined) return this.#guess[occasion]
    return Math.max(shortest, Math.min(2 * this.#usual, this.#usual + mostVariation))
  }

  /** It doesn't even answer questions any more, so nobody waits for it until it does. */
  get isLost(): boolean {
    return this.#isLost
  }

  showed(path: string, occasion: Occasion): void {
    this.#shown = { path, at: Date.now(), occasion }
  }

  heard(path: string): void {
    this.answered()
    const shown = this.#shown
    if (shown?.path !== path) return
    this.#shown = undefined
    const took = Date.now() - shown.at
    // One quick answer doesn't mean that the next will be: patience goes slowly.
    if (shown.occasion === "changed") this.#usual = Math.max(took, 0.8 * (this.#usual ?? 0))
    // The first look takes in the whole project, so no change takes longer.
    else this.#guess.changed = Math.min(this.#guess.changed, Math.max(shortestGuess, 1.5 * took))
  }

  /** It had nothing to say in all this time. */
  keptSilent(occasion: Occasion, waited: number): void {
    const next = Math.max(shortest, Math.min(this.#guess[occasion], waited) / 2)
    this.#guess[occasion] = next
    this.#guess.changed = Math.min(this.#guess.changed, next)
  }

  answered(): void {
    this.#answeredAt = Date.now()
    this.#isLost = false
  }

  /** Somebody has asked at this time, and waits no longer. */
  waited(since: number): void {
    this.#isLost = this.#answeredAt < since
  }
}
