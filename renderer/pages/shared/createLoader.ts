import { createEffect, createSignal, type Accessor } from "solid-js"
import { codeOf } from "./answers.ts"

export interface Loader<Value> {
  /** The last value that loaded. It stays while the next one loads and when that fails. */
  readonly value: Accessor<Value | undefined>
  /**
   * Whether people wait for an answer. When there is something to see meanwhile, this tells it only after a moment: most
   * answers come sooner, and the page would flicker.
   */
  readonly loading: Accessor<boolean>
  /** Whether the latest load failed. */
  readonly failed: Accessor<boolean>
  /** The code with which it did. */
  readonly failure: Accessor<string | undefined>
  /** Loads anew, since something has changed: answers to earlier questions no longer count. */
  readonly reload: () => Promise<void>
  /** Loads anew unless a load is under way. For timers. */
  readonly refresh: () => Promise<void>
  /** Takes a value that an action has answered, which is newer than whatever is still being loaded. */
  readonly accept: (value: Value) => void
}

const noticeable = 150

/**
 * What a page reads from the main process. It loads at once, and again whenever `source` changes. A load that rejects has
 * failed. With `isSame`, an answer that says nothing new leaves the value as it is, and the page isn't drawn again.
 */
export const createLoader = <Value, Source = undefined>(
  load: (source: Source) => Promise<Value>,
  source?: Accessor<Source>,
  isSame?: (one: Value, other: Value) => boolean,
): Loader<Value> => {
  const [value, setValue] = createSignal<{ readonly current: Value }>()
  const [loading, setLoading] = createSignal(true)
  const [failure, setFailure] = createSignal<string>()
  let hasAnswer = false
  let latest = undefined as Source
  let question = 0
  let pending: Promise<void> | undefined
  let patience: ReturnType<typeof setTimeout> | undefined

  const settle = (code?: string) => {
    hasAnswer = code === undefined
    question++
    pending = undefined
    clearTimeout(patience)
    setLoading(false)
    setFailure(code)
  }
  const accept = (current: Value) => {
    settle()
    setValue((known) => (known && isSame?.(known.current, current) ? known : { current }))
  }
  const ask = async () => {
    const asked = ++question
    try {
      const answer = await load(latest)
      if (asked === question) accept(answer)
    } catch (error) {
      if (asked === question) settle(codeOf(error) || "UNKNOWN")
    }
  }
  const reload = () => {
    clearTimeout(patience)
    if (hasAnswer) patience = setTimeout(() => setLoading(true), noticeable)
    else setLoading(true)
    return (pending = ask())
  }

  createEffect(
    () => source?.() as Source,
    (next) => {
      latest = next
      void reload()
    },
  )
  return {
    value: () => value()?.current,
    loading,
    failed: () => failure() !== undefined,
    failure,
    reload,
    refresh: () => (pending ??= ask()),
    accept,
  }
}
