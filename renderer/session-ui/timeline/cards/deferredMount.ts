type Cancel = () => void

interface Entry {
  isActive: boolean
  readonly callback: () => void
}

const entries: Entry[] = []
let isFlushPending = false

/** Builds the newest of those that still want it, and leaves the others to the next frames. */
const flush = () => {
  const next = entries.findLastIndex(({ isActive }) => isActive)
  const [entry] = entries.splice(Math.max(next, 0))
  isFlushPending = entries.length > 0
  if (isFlushPending) requestAnimationFrame(flush)
  if (entry?.isActive) entry.callback()
}

/** Spreads what is costly to build over the frames to come: one in each, the newest first. */
export const scheduleDeferredMount = (callback: () => void): Cancel => {
  const entry: Entry = { isActive: true, callback }
  entries.push(entry)
  if (!isFlushPending) {
    isFlushPending = true
    requestAnimationFrame(() => requestAnimationFrame(flush))
  }
  return () => {
    entry.isActive = false
  }
}

export const scheduleFrameMount = (callback: () => void): Cancel => {
  const frame = requestAnimationFrame(callback)
  return () => cancelAnimationFrame(frame)
}
