/** Lets long answers end before their server stops, which would wait for them. */
import { Context } from "effect"

export interface Interface {
  /** The result takes the wish back. */
  readonly beforeStop: (end: () => void) => () => void
  readonly stop: () => void
}

export const make = (): Interface => {
  const endings = new Set<() => void>()
  let isStopping = false
  return {
    beforeStop: (end) => {
      if (isStopping) end()
      else endings.add(end)
      return () => void endings.delete(end)
    },
    stop: () => {
      isStopping = true
      for (const end of endings) end()
    },
  }
}

/** Answers inside the process live as long as it does. */
export const ServerLife = Context.Reference<Interface>("@tessaret/ServerLife", { defaultValue: make })
