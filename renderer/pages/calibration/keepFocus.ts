const isUsable = (element: Element) => element.isConnected && !element.matches(":disabled")

/**
 * A button that is disabled while it works, or gone when it has, would leave the focus nowhere, and keys and screen readers
 * at the top of the window. Here its section takes the focus, and gives it back if the button returns.
 */
export const keepFocus = (root: HTMLElement): (() => void) => {
  let chosen: HTMLElement | undefined
  let around: HTMLElement | null = null
  let isSheltered = false

  const onFocus = ({ target }: FocusEvent) => {
    if (!(target instanceof HTMLElement) || (isSheltered && target === around)) return
    chosen = target
    around = target.closest("section, nav")
    isSheltered = false
  }
  const onBlur = ({ target }: FocusEvent) => {
    // Somebody who leaves by themselves isn't called back. What is being removed still seems to be there.
    queueMicrotask(() => {
      if (chosen === target && isUsable(chosen)) chosen = undefined
    })
  }
  const settle = () => {
    const places: readonly (Element | null | undefined)[] = [document.body, chosen, isSheltered ? around : undefined]
    if (!chosen || !places.includes(document.activeElement) || isUsable(chosen) !== isSheltered) return
    isSheltered = !isSheltered
    if (!isSheltered) return chosen.focus({ preventScroll: true })
    if (!around?.isConnected) return
    around.tabIndex = -1
    around.focus({ preventScroll: true })
  }
  const observer = new MutationObserver(settle)
  observer.observe(root, { childList: true, subtree: true, attributeFilter: ["disabled"] })
  root.addEventListener("focusin", onFocus)
  root.addEventListener("focusout", onBlur)
  return () => {
    observer.disconnect()
    root.removeEventListener("focusin", onFocus)
    root.removeEventListener("focusout", onBlur)
  }
}
