import { onSettled } from "solid-js"

/** Does something again and again for as long as the component lives. */
export const createTimer = (milliseconds: number, work: () => void): void => {
  onSettled(() => {
    const timer = setInterval(work, milliseconds)
    return () => clearInterval(timer)
  })
}
