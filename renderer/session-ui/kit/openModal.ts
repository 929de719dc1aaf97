import { manageDialogFocus } from "./manageDialogFocus.ts"

/** Shows a dialog above everything else, until the returned function is called: `onSettled(() => openModal(dialog))`. */
export const openModal = (dialog: HTMLDialogElement): (() => void) => {
  const releaseFocus = manageDialogFocus(dialog)
  dialog.showModal()
  return () => {
    dialog.close()
    releaseFocus()
  }
}
