import { createSignal } from "solid-js"
import type { CalibrationElementChange } from "@vantelo/contracts/calibrationCommands"

type Move = Extract<CalibrationElementChange, { kind: "MOVE" }>

/** A click that trembles moves nothing. */
const shortestWay = 4

/** Lets people take an element of the slide and put it down elsewhere, which is one change. */
export const createDragging = (onMove: (move: Move) => void) => {
  const [move, setMove] = createSignal<Move>()
  let start: { readonly x: number; readonly y: number; readonly elementId: string } | undefined
  let latest: Move | undefined
  const show = (next: Move | undefined) => {
    latest = next
    setMove(next)
  }
  /** The element stays where it was. */
  const cancel = () => {
    start = undefined
    show(undefined)
  }
  return {
    /** Where the element is held now, as the move that its release will be. */
    move,
    hold({ button, clientX: x, clientY: y, currentTarget, pointerId }: PointerEvent, elementId: string) {
      if (button !== 0) return
      start = { x, y, elementId }
      // However far the pointer goes, its release is heard of here.
      ;(currentTarget as Element).setPointerCapture?.(pointerId)
    },
    /** With the units of the slide to a pixel of the screen. */
    drag({ clientX, clientY }: PointerEvent, unitsPerPixel: number) {
      if (!start) return
      const [x, y] = [clientX - start.x, clientY - start.y]
      if (!latest && Math.hypot(x, y) < shortestWay) return
      const [dx, dy] = [Math.round(x * unitsPerPixel), Math.round(y * unitsPerPixel)]
      show({ kind: "MOVE", elementId: start.elementId, dx, dy })
    },
    release() {
      const done = latest
      cancel()
      if (done && (done.dx !== 0 || done.dy !== 0)) onMove(done)
    },
    cancel,
  }
}
