import type { Unsubscribe } from "../../host/Host.ts"

/** One subscription for each window, by its id. */
export const createUpdaterSubscriptions = () => {
  const subscriptions = new Map<number, Unsubscribe>()
  const remove = (id: number) => {
    subscriptions.get(id)?.()
    subscriptions.delete(id)
  }
  return {
    /** Ends the one that the window had. */
    set(id: number, unsubscribe: Unsubscribe) {
      remove(id)
      subscriptions.set(id, unsubscribe)
    },
    delete: remove,
    clear: () => [...subscriptions.keys()].forEach(remove),
  }
}
