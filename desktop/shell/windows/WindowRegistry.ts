export interface WindowPersistence {
  /** The ids that were written last. */
  read(): unknown
  write(ids: readonly string[]): void
  /** Removes what was kept for a window that won't come back. */
  cleanup(id: string): void
}

/** Knows the open windows by their ids, and keeps the list of those that come back with the next start. */
export interface WindowRegistry<Window> {
  persisted(): readonly string[]
  register(id: string, window: Window): void
  focused(id: string): void
  lastFocused(): Window | undefined
  closed(id: string): void
  /** While the application quits, windows that close are no longer taken off the list. */
  setQuitting(quitting?: boolean): void
}

export const createWindowRegistry = <Window>(persistence: WindowPersistence): WindowRegistry<Window> => {
  const windows = new Map<string, Window>()
  let lastFocused: string | undefined
  let isQuitting = false

  const persisted = () => {
    const ids = persistence.read()
    return Array.isArray(ids) ? ids.filter((id): id is string => typeof id === "string" && id !== "") : []
  }

  return {
    persisted,
    register(id, window) {
      windows.set(id, window)
      const ids = persisted()
      if (!ids.includes(id)) persistence.write([...ids, id])
    },
    focused(id) {
      lastFocused = id
    },
    lastFocused: () => (lastFocused === undefined ? undefined : windows.get(lastFocused)),
    closed(id) {
      windows.delete(id)
      if (lastFocused === id) lastFocused = windows.keys().next().value
      // Whoever closes the last window quits, and finds it again at the next start.
      if (isQuitting || windows.size === 0) return
      persistence.write(persisted().filter((one) => one !== id))
      persistence.cleanup(id)
    },
    setQuitting(quitting = true) {
      isQuitting = quitting
    },
  }
}
