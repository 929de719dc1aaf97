import { createSignal, onSettled } from "solid-js"

/** Which card has its menu open: one at most. A press outside of any menu's area closes it, and so does Escape. */
export const createOpenMenu = () => {
  const [open, setOpen] = createSignal<string>()
  const close = () => void setOpen(undefined)
  const toggle = (id: string) => void setOpen((current) => (current === id ? undefined : id))

  onSettled(() => {
    const closeOutside = (event: PointerEvent) => {
      if (!(event.target as Element).closest("[data-menu-area]")) close()
    }
    const closeOnEscape = (event: KeyboardEvent) => {
      if (event.key === "Escape") close()
    }
    document.addEventListener("pointerdown", closeOutside)
    document.addEventListener("keydown", closeOnEscape)
    return () => {
      document.removeEventListener("pointerdown", closeOutside)
      document.removeEventListener("keydown", closeOnEscape)
    }
  })
  return { isOpen: (id: string) => open() === id, toggle, close }
}
