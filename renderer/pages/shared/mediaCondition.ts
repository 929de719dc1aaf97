import { createSignal, onSettled, type Accessor } from "solid-js"

/** Whether a media condition holds, for as long as the component lives. */
export const createMediaCondition = (condition: string): Accessor<boolean> => {
  const media = matchMedia(condition)
  const [holds, setHolds] = createSignal(media.matches)
  onSettled(() => {
    const follow = (change: MediaQueryListEvent) => setHolds(change.matches)
    media.addEventListener("change", follow)
    return () => media.removeEventListener("change", follow)
  })
  return holds
}
