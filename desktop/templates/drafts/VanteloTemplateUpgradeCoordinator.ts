export interface TemplateUpgradeOptions {
  readonly reconcile: (signal: AbortSignal) => Promise<unknown>
  readonly onError: (error: unknown) => void
}

/** Looks after the published templates once in each run of the application, beside everything else. */
export class VanteloTemplateUpgradeCoordinator {
  readonly #options: TemplateUpgradeOptions
  readonly #closing = new AbortController()
  #pass: Promise<unknown> | undefined

  constructor(options: TemplateUpgradeOptions) {
    this.#options = options
  }

  /** Whether this call has begun it. */
  start(): boolean {
    if (this.#pass) return false
    const { signal } = this.#closing
    this.#pass = this.#options.reconcile(signal).catch((failure: unknown) => {
      if (!signal.aborted) this.#options.onError(failure)
    })
    return true
  }

  async close(): Promise<void> {
    this.#closing.abort()
    await this.#pass
  }
}
