/*
 * Fans one host subscription out to any number of listeners on a page. The first subscriber opens
 * it, those who follow share it and get the latest state at once, and when the last one leaves, it
 * is closed and the main process is told.
 */
import type { BridgeHost, Unsubscribe } from "../../host/Host.ts"

/** States come as the main process sends them. */
type Listener = (state: any) => void

/** All parts of a page that follow the updater share one subscription. */
export const createUpdaterApi = (host: Pick<BridgeHost, "invoke" | "on">) => {
  const listeners = new Set<Listener>()
  let last: { readonly state: unknown } | undefined
  let shared: { readonly begun: Promise<unknown>; readonly stopListening: Unsubscribe } | undefined

  const announce = (state: unknown) => {
    last = { state }
    for (const listener of listeners) listener(state)
  }

  const begin = () => ({
    stopListening: host.on("updater-state", announce),
    begun: host.invoke("updater-subscribe"),
  })

  const end = () => {
    shared?.stopListening()
    shared = undefined
  }

  const leave = (listener: Listener) => {
    // `delete` answers false the second time, so calling the returned function twice sends one
    // unsubscribe.
    if (!listeners.delete(listener) || listeners.size > 0) return
    end()
    host.invoke("updater-unsubscribe").catch(() => {})
  }

  return {
    check: () => host.invoke("updater-check"),
    install: () => host.invoke("updater-install"),
    async subscribe(callback: Listener): Promise<Unsubscribe> {
      // The same function may subscribe twice.
      const listener: Listener = (state) => callback(state)
      listeners.add(listener)
      if (last) listener(last.state)
      // Runs before the first await, so two callers in the same tick wait for one `begun` promise.
      shared ??= begin()
      try {
        await shared.begun
      } catch (error) {
        listeners.delete(listener)
        // A refusal rejects for everyone who waits on the same promise; the last to withdraw
        // clears `shared`, so a later subscribe asks again.
        if (listeners.size === 0) end()
        throw error
      }
      return () => leave(listener)
    },
  }
}
