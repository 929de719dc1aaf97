import { createSignal, onSettled } from "solid-js"

interface TooltipStateOptions {
  readonly forceOpen?: boolean | undefined
}

/**
 * Whether the label of a tooltip is shown. A press on its trigger closes it, and it stays closed until pointer and focus
 * have both left the trigger and nothing is expanded there: else it would cover what the press has opened.
 */
export const createTooltipState = (trigger: () => HTMLElement, props: TooltipStateOptions) => {
  const [open, setOpen] = createSignal(false)
  let blocked = false
  let expanded = false

  const holdsFocus = () => trigger().contains(document.activeElement)
  const release = () => {
    if (!expanded && !trigger().matches(":hover") && !holdsFocus()) blocked = false
  }
  const block = () => {
    blocked = true
    setOpen(false)
  }
  const sync = () => {
    expanded = trigger().querySelector('[aria-expanded="true"], [data-expanded]') !== null
    if (expanded) block()
    else release()
  }
  const leave = () => {
    if (!holdsFocus()) setOpen(false)
    release()
  }
  const pressKey = ({ key }: KeyboardEvent) => {
    if (key === "Enter" || key === " ") block()
  }
  // Only then it is known where the focus went.
  const leaveFocus = () => void requestAnimationFrame(release)

  onSettled(() => {
    const element = trigger()
    const listening = new AbortController()
    const { signal } = listening
    element.addEventListener("pointerdown", block, { capture: true, signal })
    element.addEventListener("keydown", pressKey, { capture: true, signal })
    element.addEventListener("pointerleave", leave, { signal })
    element.addEventListener("focusout", leaveFocus, { signal })
    sync()
    const observer = new MutationObserver(sync)
    observer.observe(element, {
      subtree: true,
      childList: true,
      attributes: true,
      attributeFilter: ["aria-expanded", "data-expanded"],
    })
    return () => {
      listening.abort()
      observer.disconnect()
    }
  })

  return {
    open,
    /** The component kit asks to show or hide the label. */
    request: (wanted: boolean) => {
      if (!props.forceOpen && !(blocked && wanted)) setOpen(wanted)
    },
    /** A press outside never closes the label by itself. */
    pressOutside: (event: Event) => event.preventDefault(),
  }
}
