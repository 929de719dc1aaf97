import type { Unsubscribe } from "../../host/Host.ts"
import { application } from "../../shell/application.ts"
import { createUpdaterSubscriptions } from "../../shell/updater/createUpdaterSubscriptions.ts"
import { handle } from "../../shell/windows/trustedChannels.ts"

/** Lets each window follow what changes, until it has heard enough or is closed. */
export const registerSubscription = <Event>(
  name: string,
  eventChannel: string,
  subscribe: (listener: (event: Event) => void) => Unsubscribe,
): void => {
  const subscriptions = createUpdaterSubscriptions()
  handle(`${name}-subscribe`, (window) => {
    const { id } = window
    subscriptions.set(
      id,
      subscribe((event) => window.send(eventChannel, event)),
    )
    window.once("closed", () => subscriptions.delete(id))
  })
  handle(`${name}-unsubscribe`, ({ id }) => subscriptions.delete(id))
  application().host.app.on("will-quit", subscriptions.clear)
}
