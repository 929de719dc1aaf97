import { createSignal, type Accessor } from "solid-js"
import type { CalibrationElementChange } from "@vantelo/contracts/calibrationCommands"

type Move = Extract<CalibrationElementChange, { kind: "MOVE" }>

/** A click that trembles moves nothing. */
const shortestWay = 4

export interface Dragging {
  /** Where the element is held now, as the move that its release will be. */
  readonly move: Accessor<Move | undefined>
  readonly hold: (event: PointerEvent, elementId: string) => void
  /** With the units of the slide to a pixel of the screen. */
  readonly drag: (event: PointerEvent, unitsPerPixel: number) => void
  readonly release: () => void
  /** The element stays where it was. */
  readonly cancel: () => void
}

/** Lets people take an element of the slide and put it down elsewhere, which is one change. */
export const createDragging = (onMove: (move: Move) => void): Dragging => {
  const [move, setMove] = createSignal<Move>()
  let start: { readonly x: number; readonly y: number; readonly elementId: string } | undefined
  let latest: Move | undefined
  const show = (next: Move | undefined) => {
    latest = next
    setMove(next)
  }
  const cancel = () => {
    start = undefined
    show(undefined)
  }
  return {
    move,
    hold({ button, clientX: x, clientY: y, currentTarget, pointerId }, elementId) {
      if (button !== 0) return
      start = { x, y, elementId }
      // However far the pointer goes, its release is heard of here.
      ;(currentTarget as Element).setPointerCapture?.(pointerId)
    },
    drag({ clientX, clientY }, unitsPerPixel) {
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
