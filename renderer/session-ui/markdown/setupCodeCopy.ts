/*
 * Copies the code beside a clicked copy button and shows the button as copied for two seconds. One
 * listener on the root also serves buttons that are added later. The timers are kept per button,
 * and the returned function clears them, removes the listener and disposes the buttons.
 */
import { codeWrapperAround } from "./codeWrapper.ts"
import {
  copyButtonAround,
  copyButtonsIn,
  type CopyLabels,
  disposeCopyButtons,
  isCopied,
  setCopyState,
} from "./copyButton.tsx"

const copiedFor = 2000

const codeBeside = (host: Element) => codeWrapperAround(host)?.querySelector("code")?.textContent ?? ""

/** Has all copy buttons below the root work. Returns how to end that. */
export const setupCodeCopy = (root: HTMLElement, getLabels: () => CopyLabels): (() => void) => {
  const resets = new Map<HTMLElement, ReturnType<typeof setTimeout>>()

  const showCopied = (host: HTMLElement) => {
    const labels = getLabels()
    setCopyState(host, labels, true)
    // A further click starts the time anew: after clicks at 0 and 1500 ms the state ends at 3500,
    // not at 2000.
    clearTimeout(resets.get(host))
    const reset = () => {
      resets.delete(host)
      setCopyState(host, labels, false)
    }
    resets.set(host, setTimeout(reset, copiedFor))
  }

  const copy = async ({ target }: Event) => {
    const host = target instanceof Element && copyButtonAround(target)
    const code = host && codeBeside(host)
    // Browsers have no clipboard for pages that came unencrypted from another machine.
    const clipboard = navigator.clipboard as Clipboard | undefined
    if (!host || !code || !clipboard) return
    try {
      await clipboard.writeText(code)
    } catch {
      return
    }
    // The button may have left the page while the clipboard was being written.
    if (root.contains(host)) showCopied(host)
  }
  const listen = (event: Event) => void copy(event)

  for (const host of copyButtonsIn(root)) setCopyState(host, getLabels(), isCopied(host))
  root.addEventListener("click", listen)
  return () => {
    root.removeEventListener("click", listen)
    for (const reset of resets.values()) clearTimeout(reset)
    disposeCopyButtons(root)
  }
}
