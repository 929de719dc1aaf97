import { createSignal, onSettled } from "solid-js"

const copiedFor = 2000

/** Copies a text, and knows for two seconds that it did. */
export const createCopyState = (write: (text: string) => Promise<boolean>) => {
  const [copied, setCopied] = createSignal(false)
  let reset: ReturnType<typeof setTimeout> | undefined
  onSettled(() => () => clearTimeout(reset))
  const copy = async (text: string) => {
    if (!text || !(await write(text))) return
    setCopied(true)
    clearTimeout(reset)
    reset = setTimeout(() => setCopied(false), copiedFor)
  }
  return { copied, copy }
}

/** Pressing a button so leaves the focus, and selected words, where they are. */
export const keepFocus = (event: Event): void => event.preventDefault()
