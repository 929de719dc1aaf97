import { For } from "solid-js"
import type { EditableSvgElement } from "@vantelo/contracts/slideEditing"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { flag, marked } from "../../session-ui/kit/flag.ts"
import type { Calibration } from "./createCalibration.ts"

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
 * The slide as it will be exported, with something to click on over every element that stands on it. These follow at
 * once, the picture when the change is stored; they are kept by element, so that the arrow keys keep their hold.
 */
export function CalibrationCanvas(props: CalibrationCanvasProps) {
  const move = (event: KeyboardEvent, { id }: EditableSvgElement) => {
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
    <div class="canvas" data-selected={marked(isPaperSelected())}>
      <img src={props.previewUrl} alt={props.t("calibration.canvas")} draggable="false" />
      <For each={props.calibration.targets()} keyed={(element) => element.id}>
        {(element) => (
          <button
            type="button"
            class="target"
            data-x={element().x}
            data-y={element().y}
            data-width={element().width}
            data-height={element().height}
            data-tone={props.calibration.isRefused(element()) ? "danger" : undefined}
            aria-label={props.t(`calibration.element.${element().kind}`)}
            aria-description={textOf(element())}
            aria-pressed={flag(element().id === props.calibration.selectedElement()?.id)}
            disabled={props.disabled}
            onClick={(event) => choose(event, element())}
            onDblClick={() => props.onWrite()}
            onKeyDown={(event) => move(event, element())}
            onKeyUp={() => props.calibration.release()}
          />
        )}
      </For>
    </div>
  )
}
