import { commandLetter } from "../shared/commandKey.ts"
import type { Calibration } from "./createCalibration.ts"
import type { CalibrationPage } from "./calibrationTexts.ts"

const isEditableTarget = (target: EventTarget | null): boolean =>
  target instanceof Element &&
  target.closest('input, textarea, select, [contenteditable="true"], [role="textbox"]') !== null

/** The slides stand below each other, or side by side where the window is narrow. */
const steps: Readonly<Record<string, -1 | 1>> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 }

export const turnsPage = (key: string): boolean => Object.hasOwn(steps, key)

export const adjacentCalibrationPageId = (
  pages: readonly CalibrationPage[],
  pageId: string | undefined,
  key: string,
): string | undefined => {
  const index = pages.findIndex(({ id }) => id === pageId)
  return index === -1 ? undefined : pages[index + (steps[key] ?? 0)]?.id
}

const historyCommand = (event: KeyboardEvent) => {
  const letter = commandLetter(event)
  if (letter === "y" || (letter === "z" && event.shiftKey)) return "REDO_DRAFT"
  return letter === "z" ? "UNDO_DRAFT" : undefined
}

/**
 * The keys of the page that work wherever the focus is, but not while somebody types. And whoever comes back from another
 * window may have changed the deck there: words that are typed over old ones would take the place of the new ones.
 */
export const attachCalibrationWindowEvents = (calibration: Calibration): (() => void) => {
  let turning = false
  const turnPage = async (key: string) => {
    const workspace = calibration.current()
    const next = workspace && adjacentCalibrationPageId(workspace.pages, workspace.focus.pageId, key)
    if (!next) return
    turning = true
    try {
      await calibration.selectPage(next)
    } finally {
      turning = false
    }
  }
  const actOnSelected = (key: string) => {
    const element = calibration.selectedElement()
    if (!element) return false
    if (key === "Escape") calibration.select(undefined)
    else if (key !== "Delete" && key !== "Backspace") return false
    else if (calibration.canRemove(element)) calibration.change({ kind: "DELETE", elementId: element.id })
    return true
  }
  const onKey = (event: KeyboardEvent) => {
    if (event.defaultPrevented || isEditableTarget(event.target) || calibration.busy()) return
    if (event.ctrlKey || event.metaKey) {
      const command = event.altKey ? undefined : historyCommand(event)
      if (!command) return
      event.preventDefault()
      return void calibration.history(command)
    }
    if (event.altKey || event.shiftKey) return
    if (actOnSelected(event.key)) return event.preventDefault()
    if (!turnsPage(event.key) || turning || calibration.isUnsafe()) return
    event.preventDefault()
    void turnPage(event.key)
  }
  const onUnload = (event: BeforeUnloadEvent) => {
    void calibration.flush()
    if (calibration.isUnsafe()) event.preventDefault()
  }
  window.addEventListener("keydown", onKey)
  window.addEventListener("focus", calibration.lookAgain)
  window.addEventListener("beforeunload", onUnload)
  return () => {
    window.removeEventListener("keydown", onKey)
    window.removeEventListener("focus", calibration.lookAgain)
    window.removeEventListener("beforeunload", onUnload)
  }
}
