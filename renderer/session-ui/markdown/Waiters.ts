interface Waiter<Result> {
  readonly key: string | undefined
  readonly resolve: (result: Result) => void
  readonly reject: (reason: Error) => void
}

/** Those who wait for answers, by the numbers of their requests. */
export class Waiters<Result> {
  readonly #waiting = new Map<number, Waiter<Result>>()

  add(id: number, key?: string): Promise<Result> {
    const { promise, resolve, reject } = Promise.withResolvers<Result>()
    this.#waiting.set(id, { key, resolve, reject })
    return promise
  }

  /** Whoever waits for this answer does so no longer. */
  take(id: number): Waiter<Result> | undefined {
    const waiter = this.#waiting.get(id)
    this.#waiting.delete(id)
    return waiter
  }

  has(id: number): boolean {
    return this.#waiting.has(id)
  }

  /** Those of one key, or all. */
  fail(reason: Error, key?: string): void {
    for (const [id, waiter] of this.#waiting) {
      if (key === undefined || waiter.key === key) this.take(id)?.reject(reason)
    }
  }
}
