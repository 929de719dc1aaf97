const controls = "button, input, select, textarea, a[href], summary, [tabindex]"

const isReachable = (element: HTMLElement) =>
  element.tabIndex >= 0 &&
  !element.matches(":disabled") &&
  !element.hidden &&
  element.getAttribute("aria-hidden") !== "true" &&
  element.checkVisibility()

/**
 * Keeps the focus inside a modal dialog until the returned function is called, which gives it back to where it was:
 * `onSettled(() => manageDialogFocus(dialog))`. Closing on Escape or on a click beside the dialog is up to the dialog.
 */
export const manageDialogFocus = (dialog: HTMLElement): (() => void) => {
  const opener = document.activeElement
  let mounted = true
  dialog.tabIndex = -1

  const reachable = () => [...dialog.querySelectorAll<HTMLElement>(controls)].filter(isReachable)
  const focusFirst = () => (reachable()[0] ?? dialog).focus()
  const isShown = () => mounted && dialog.isConnected

  const trapTab = (event: KeyboardEvent) => {
    if (event.key !== "Tab") return
    const inside = reachable()
    const [leaving, entering] = event.shiftKey ? [inside[0], inside.at(-1)] : [inside.at(-1), inside[0]]
    // From the dialog itself, where the focus is after a click between its controls, the way back leads outside.
    const atEdge = document.activeElement === leaving || (event.shiftKey && document.activeElement === dialog)
    if (entering && !atEdge) return
    event.preventDefault()
    ;(entering ?? dialog).focus()
  }
  const contain = (event: FocusEvent) => {
    if (isShown() && !dialog.contains(event.target as Node)) focusFirst()
  }

  dialog.addEventListener("keydown", trapTab)
  document.addEventListener("focusin", contain)
  queueMicrotask(() => {
    if (isShown()) focusFirst()
  })
  return () => {
    mounted = false
    dialog.removeEventListener("keydown", trapTab)
    document.removeEventListener("focusin", contain)
    if (opener instanceof HTMLElement && opener.isConnected) opener.focus()
  }
}
