/** How long a server's silence has to last before it counts as an answer: in proportion to how fast it answers. */

/** Servers themselves wait a moment for more changes to come. */
const shortest = 400
/** Some wait for a whole second. Which ones is known only when they have said something of a change. */
const shortestGuess = 1200

type Occasion = "opened" | "changed"

export class Pace {
  /** In milliseconds, as long as nothing is measured. One that has never said anything is given all the time there is. */
  readonly #guess: Record<Occasion, number> = { opened: Infinity, changed: Infinity }
  /** What it takes to look at a change. */
  #usual: number | undefined
  #longest = Infinity
  #shown: { readonly path: string; readonly at: number; readonly occasion: Occasion } | undefined

  patienceFor(occasion: Occasion): number {
    if (occasion === "opened" || this.#usual === undefined) return this.#guess[occasion]
    return Math.max(shortest, 2 * this.#usual)
  }

  /** For one that doesn't even answer questions any more. */
  get longest(): number {
    return this.#longest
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
    const next = Math.max(shortestGuess, Math.min(this.#guess[occasion], waited) / 2)
    this.#guess[occasion] = next
    this.#guess.changed = Math.min(this.#guess.changed, next)
  }

  answered(): void {
    this.#longest = Infinity
  }

  /** All the time that there was went by without an answer. */
  gaveNone(waited: number): void {
    this.#longest = Math.max(shortestGuess, waited / 2)
  }
}
