import { createSignal, onSettled, type Accessor } from "solid-js"

/** The time, a second at a time, for as long as the component lives. */
export const createClock = (): Accessor<number> => {
  const [now, setNow] = createSignal(Date.now())
  onSettled(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  })
  return now
}
