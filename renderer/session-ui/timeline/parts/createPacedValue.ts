/*
 * Follows a growing text and, while it is live, reveals a large backlog step by step on a timer.
 * Each change of the source either starts that timer or shows the whole text at once. The timer,
 * the latest text and the shown text are shared by the functions below.
 */
import { createEffect, createSignal, onSettled, untrack } from "solid-js"

const TEXT_RENDER_PACE_MS = 24
const TEXT_RENDER_IMMEDIATE = 512
const TEXT_RENDER_SNAP = /[\s.,!?;:)\]]/
const longestStep = 256
const snapWithin = 8

/** Where the next step ends: behind a word or a clause, if one ends nearby. */
export const next = (text: string, start: number): number => {
  // A quarter of the rest, at most 256: with 1000 characters left the step is 250, with 4000 it is
  // 256.
  const step = Math.min(longestStep, Math.ceil((text.length - start) / 4))
  const end = Math.min(start + step, text.length)
  const snap = text.slice(end, end + snapWithin).search(TEXT_RENDER_SNAP)
  return snap < 0 ? end : end + snap + 1
}

/** A text that grows, in which what comes in large pieces appears in steps. */
export const createPacedValue = (source: () => string, live: () => boolean = () => false): (() => string) => {
  let current = { text: untrack(source), isLive: false }
  let shown = current.text
  let timer: ReturnType<typeof setTimeout> | undefined
  const [value, setValue] = createSignal(shown)

  const show = (text: string) => {
    shown = text
    setValue(text)
  }
  const stop = () => {
    clearTimeout(timer)
    timer = undefined
  }
  // Waiting makes sense only if the shown text is still the beginning of the new one. A rewritten
  // text, a finished one or a rest of 512 characters or fewer appears at once.
  const mayWait = () => {
    const { text, isLive } = current
    return isLive && text.startsWith(shown) && text.length - shown.length > TEXT_RENDER_IMMEDIATE
  }
  const showAll = () => {
    stop()
    show(current.text)
  }
  const reveal = () => {
    timer = undefined
    if (!mayWait()) return showAll()
    show(current.text.slice(0, next(current.text, shown.length)))
    if (shown.length < current.text.length) timer = setTimeout(reveal, TEXT_RENDER_PACE_MS)
  }

  createEffect(
    () => ({ text: source(), isLive: live() }),
    (latest) => {
      current = latest
      // A running timer is kept, since restarting it at each change would put off the step for as
      // long as changes come quickly.
      if (mayWait()) timer ??= setTimeout(reveal, TEXT_RENDER_PACE_MS)
      else showAll()
    },
  )
  onSettled(() => stop)
  return value
}
