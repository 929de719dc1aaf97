/** Empty when the terminal was taken away before its program had ended. */
export interface End {
  readonly exitCode?: number
}

export interface Listener {
  readonly onData: (text: string) => void
  readonly onEnd: (end: End) => void
}

interface Follower extends Listener {
  isActive: boolean
  readonly pending: Array<string>
  end?: End | undefined
}

/** Those who follow a terminal. Each begins when it is ready, and misses nothing until then. Who fails is left out. */
export class Audience {
  readonly #followers = new Set<Follower>()

  follow(listener: Listener) {
    const follower: Follower = { ...listener, isActive: false, pending: [] }
    let isGone = false
    this.#followers.add(follower)
    const activate = () => {
      if (follower.isActive || isGone) return
      follower.isActive = true
      this.#attempt(follower, () => {
        follower.pending.splice(0).forEach(follower.onData)
        if (follower.end) follower.onEnd(follower.end)
      })
    }
    const detach = () => {
      isGone = true
      follower.pending.length = 0
      this.#followers.delete(follower)
    }
    return { activate, detach }
  }

  tell(text: string): void {
    for (const follower of this.#followers) {
      if (follower.isActive) this.#attempt(follower, () => follower.onData(text))
      else follower.pending.push(text)
    }
  }

  end(end: End): void {
    for (const follower of this.#followers) {
      if (follower.isActive) this.#attempt(follower, () => follower.onEnd(end))
      else follower.end = end
    }
    this.#followers.clear()
  }

  #attempt(follower: Follower, tell: () => void) {
    try {
      tell()
    } catch {
      this.#followers.delete(follower)
    }
  }
}
