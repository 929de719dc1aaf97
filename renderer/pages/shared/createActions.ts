import { createSignal, flush, type Accessor } from "solid-js"

export interface Actions<Name extends string> {
  /** The action that runs now. */
  readonly running: Accessor<Name | undefined>
  /** Makes an action. It does nothing while any other of the page runs. */
  readonly createAction: <Values extends readonly unknown[]>(
    name: Name,
    work: (...values: Values) => Promise<void>,
  ) => (...values: Values) => Promise<void>
}

/**
 * A button that is disabled while it works loses the focus, and people with a keyboard their place. They get it back, or
 * where the button is gone, the page that it stood on.
 */
const keepFocus = () => {
  const origin = document.activeElement
  return () => {
    if (document.activeElement !== document.body) return
    const place = origin?.isConnected ? origin : document.querySelector("main")
    if (place instanceof HTMLElement) place.focus()
  }
}

/**
 * The one action at a time that a page allows. A second click does nothing, even one that comes before the page has had
 * the time to disable its buttons.
 */
export const createActions = <Name extends string>(): Actions<Name> => {
  const [running, setRunning] = createSignal<Name>()
  let busy = false
  const createAction: Actions<Name>["createAction"] =
    (name, work) =>
    async (...values) => {
      if (busy) return
      busy = true
      const restoreFocus = keepFocus()
      setRunning(() => name)
      try {
        await work(...values)
      } finally {
        busy = false
        setRunning(undefined)
        flush()
        restoreFocus()
      }
    }
  return { running, createAction }
}
