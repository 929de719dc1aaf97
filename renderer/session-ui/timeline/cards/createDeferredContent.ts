import { createEffect, createSignal } from "solid-js"
import { scheduleDeferredMount, scheduleFrameMount } from "./deferredMount.ts"

/**
 * Whether a card's content may be built. Cards that are open from the start wait for their turn, one that somebody opens
 * only for the next frame.
 */
export const createDeferredContent = (isOpen: () => boolean): (() => boolean) => {
  const [ready, setReady] = createSignal(false)
  let schedule = scheduleDeferredMount
  createEffect(isOpen, (open) => {
    const cancel = open ? schedule(() => setReady(true)) : undefined
    schedule = scheduleFrameMount
    if (!open) setReady(false)
    return cancel
  })
  return ready
}
