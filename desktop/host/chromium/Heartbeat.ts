import { quietly, type DevToolsSession } from "./DevTools.ts"

const interval = 1_000
const missedUntilUnresponsive = 5

/**
 * Has to go through the page's own event loop. A bare evaluation would also be answered while the debugger holds the
 * script, so that taking a call stack would look like a sign of life.
 */
const beat = `new Promise((resolve) => {
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => { port1.close(); resolve() }
  port2.postMessage(0)
})`

/** Tells when the page stops reacting, and when it reacts again. Ends with the session. */
export const watchHeartbeat = (
  session: DevToolsSession,
  isExcused: () => boolean,
  changed: (state: "unresponsive" | "responsive") => void,
): void => {
  let missed = 0
  let waiting = false

  const ask = async () => {
    waiting = true
    await quietly(session.send("Runtime.evaluate", { expression: beat, awaitPromise: true }))
    waiting = false
    if (missed >= missedUntilUnresponsive && !session.closed) changed("responsive")
    missed = 0
  }

  // Counted, not measured: after the machine slept, a single tick has been missed and not hours.
  const timer = setInterval(() => {
    if (!waiting) void ask()
    else if (isExcused()) missed = 0
    else if (++missed === missedUntilUnresponsive) changed("unresponsive")
  }, interval).unref()
  session.onClose(() => clearInterval(timer))
}
