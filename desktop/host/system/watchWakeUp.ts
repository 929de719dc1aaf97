const interval = 5_000
const longestDelay = 30_000

/** Calls back after the machine has slept: no timer runs in the meantime, but the clock goes on. */
export const watchWakeUp = (wokeUp: () => void): void => {
  let last = Date.now()
  setInterval(() => {
    const now = Date.now()
    if (now - last > interval + longestDelay) wokeUp()
    last = now
  }, interval).unref()
}
