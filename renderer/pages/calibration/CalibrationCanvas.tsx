import { For } from "solid-js"
import type { EditableSvgElement } from "@vantelo/contracts/slideEditing"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { flag, marked } from "../../session-ui/kit/flag.ts"
import type { Calibration } from "./createCalibration.ts"
import { createDragging } from "./createDragging.ts"
import { expectedElements } from "./expectedElements.ts"

interface CalibrationCanvasProps {
  readonly calibration: Calibration
  readonly previewUrl: string
  readonly disabled: boolean
  readonly t: VanteloTranslator
  /** Somebody wants to change the words of the selected text. */
  readonly onWrite: () => void
}

const directions: Readonly<Record<string, readonly [number, number]>> = {
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
}

const textOf = (element: EditableSvgElement) => (element.kind === "text" ? element.text : undefined)

/**
 * What is on its way, charts and tables in one piece: where it is in the picture of the slide, and how far it has gone. Of a
 * shape only the frame goes ahead, since the picture has everything on it that stays behind.
 */
const movedPieces = (known: readonly EditableSvgElement[], now: readonly EditableSvgElement[]) => {
  const before = new Map(known.map((element) => [element.id, element]))
  const moved = now.flatMap(({ id, x, y }) => {
    const element = before.get(id)
    if (!element || (element.x === x && element.y === y)) return []
    return element.kind === "shape" && !element.partOf ? [] : [{ element, dx: x - element.x, dy: y - element.y }]
  })
  const pieces = Map.groupBy(moved, ({ element: { id, partOf } }) => partOf ?? id)
  return [...pieces].map(([id, parts]) => {
    const [x, y] = [
      Math.min(...parts.map(({ element }) => element.x)),
      Math.min(...parts.map(({ element }) => element.y)),
    ]
    const width = Math.max(...parts.map(({ element }) => element.x + element.width)) - x
    const height = Math.max(...parts.map(({ element }) => element.y + element.height)) - y
    return { id, x, y, width, height, dx: parts[0]!.dx, dy: parts[0]!.dy }
  })
}

/**
 * The slide as it will be exported, with something to click on over every element that stands on it. These follow at
 * once, the picture when the change is stored; they are kept by element, so that the arrow keys keep their hold.
 */
export function CalibrationCanvas(props: CalibrationCanvasProps) {
  let canvas!: HTMLDivElement
  const dragging = createDragging((change) => {
    props.calibration.select(change.elementId)
    props.calibration.change(change)
  })
  const document = () => props.calibration.workspace()?.editing?.document
  const pieces = () => {
    const [targets, move] = [props.calibration.targets(), dragging.move()]
    return movedPieces(document()?.elements ?? [], move ? expectedElements(targets, move) : targets)
  }
  /** Of a large table only the part that is held has a frame to take along. */
  const way = ({ id }: EditableSvgElement) => (dragging.move()?.elementId === id ? dragging.move()! : { dx: 0, dy: 0 })
  const drag = (event: PointerEvent) => dragging.drag(event, (document()?.canvas.width ?? 0) / canvas.clientWidth)
  const move = (event: KeyboardEvent, { id }: EditableSvgElement) => {
    if (dragging.move()) {
      event.preventDefault()
      if (event.key === "Escape") dragging.cancel()
      return
    }
    const direction = directions[event.key]
    if (!direction || props.disabled || event.ctrlKey || event.metaKey || event.altKey) return
    event.preventDefault()
    props.calibration.select(id)
    const step = event.shiftKey ? 10 : 1
    props.calibration.change({ kind: "MOVE", elementId: id, dx: direction[0] * step, dy: direction[1] * step }, true)
  }
  const choose = ({ detail }: MouseEvent, { id }: EditableSvgElement) => {
    const isKey = detail === 0
    const wasSelected = id === props.calibration.selectedElement()?.id
    props.calibration.select(id)
    if (isKey && wasSelected) props.onWrite()
  }
  const isPaperSelected = () => {
    const background = props.calibration.background()
    return background !== undefined && background.id === props.calibration.selectedElement()?.id
  }
  return (
    <div ref={canvas} class="canvas" data-selected={marked(isPaperSelected())}>
      <img src={props.previewUrl} alt={props.t("calibration.canvas")} draggable="false" />
      <For each={pieces()} keyed={({ id }) => id}>
        {(piece) => (
          <img
            class="canvas__moved"
            src={props.previewUrl}
            alt=""
            draggable="false"
            data-x={piece().x}
            data-y={piece().y}
            data-width={piece().width}
            data-height={piece().height}
            data-dx={piece().dx}
            data-dy={piece().dy}
          />
        )}
      </For>
      <For each={props.calibration.targets()} keyed={(element) => element.id}>
        {(element) => (
          <button
            type="button"
            class="target"
            data-x={element().x + way(element()).dx}
            data-y={element().y + way(element()).dy}
            data-width={element().width}
            data-height={element().height}
            data-tone={props.calibration.isRefused(element()) ? "danger" : undefined}
            aria-label={props.t(`calibration.element.${element().kind}`)}
            aria-description={textOf(element())}
            aria-pressed={flag(element().id === props.calibration.selectedElement()?.id)}
            disabled={props.disabled}
            onClick={(event) => choose(event, element())}
            onDblClick={() => props.onWrite()}
            // Selecting it now would be too soon: a field that is being left still reports for the last element.
            onPointerDown={(event) => dragging.hold(event, element().id)}
            onPointerMove={drag}
            onPointerUp={dragging.release}
            onPointerCancel={dragging.cancel}
            onKeyDown={(event) => move(event, element())}
            onKeyUp={() => props.calibration.release()}
          />
        )}
      </For>
    </div>
  )
}
