import type { DevToolsSession } from "./DevTools.ts"

export interface Target {
  readonly targetId: string
  readonly type: string
  readonly url: string
  readonly openerId?: string
}

interface Search {
  readonly fits: (target: Target) => boolean
  readonly resolve: (target: Target) => void
  readonly reject: (error: Error) => void
}

/** What the browser has open at the moment: pages, workers, developer tools. */
export class Targets {
  readonly #open = new Map<string, Target>()
  readonly #searches = new Set<Search>()

  constructor(browser: DevToolsSession) {
    browser.on("Target.targetCreated", ({ targetInfo }) => this.#remember(targetInfo))
    browser.on("Target.targetInfoChanged", ({ targetInfo }) => this.#remember(targetInfo))
    browser.on("Target.targetDestroyed", ({ targetId }) => void this.#open.delete(targetId))
    browser.onClose(() => {
      for (const search of this.#searches) search.reject(new Error("The browser is gone"))
    })
  }

  /** Whether it is a page with a tab or window of its own. The main frame of such a page bears the same id. */
  isPage(targetId: string): boolean {
    return this.#open.get(targetId)?.type === "page"
  }

  /**
   * The first open target that fits, as soon as there is one. Search for a new window before it is made: when the host
   * gets to hear of it, it may be closed again.
   */
  find(fits: (target: Target) => boolean): Promise<Target> {
    const found = [...this.#open.values()].find(fits)
    if (found) return Promise.resolve(found)
    const search = new Promise<Target>((resolve, reject) => this.#searches.add({ fits, resolve, reject }))
    // Nobody may be waiting for it yet when the browser ends.
    search.catch(() => {})
    return search
  }

  #remember(target: Target): void {
    this.#open.set(target.targetId, target)
    for (const search of this.#searches) {
      if (!search.fits(target)) continue
      this.#searches.delete(search)
      search.resolve(target)
    }
  }
}
