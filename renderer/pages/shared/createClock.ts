import { createSignal, type Accessor } from "solid-js"
import { createTimer } from "./createTimer.ts"

/** The time, a second at a time, for as long as the component lives. */
export const createClock = (): Accessor<number> => {
  const [now, setNow] = createSignal(Date.now())
  createTimer(1000, () => setNow(Date.now()))
  return now
}
