const hiddenArea = (text: string) => {
  const area = document.createElement("textarea")
  area.value = text
  area.readOnly = true
  area.setAttribute("aria-hidden", "true")
  Object.assign(area.style, { position: "fixed", opacity: "0", pointerEvents: "none" })
  return area
}

/** Works without the permission that the newer way asks for, and on pages that came unencrypted. */
const copySelected = (text: string) => {
  const focused = document.activeElement
  const area = hiddenArea(text)
  document.body.append(area)
  area.select()
  const isCopied = document.execCommand("copy")
  area.remove()
  if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  return isCopied
}

/** Whether the text has reached the clipboard. */
export const writeClipboard = async (text: string): Promise<boolean> => {
  if (document.body && copySelected(text)) return true
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return false
  }
}
