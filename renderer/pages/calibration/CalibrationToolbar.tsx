import { For, Show } from "solid-js"
import { fillText } from "../../localisation/fillText.ts"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { IconButton } from "../../session-ui/kit/IconButton.tsx"
import { named } from "../../session-ui/kit/named.ts"
import type { CalibrationView } from "./CalibrationView.ts"
import type { SaveState } from "./createCalibrationRecord.ts"

const zooms = [0.75, 1, 1.25] as const

interface CalibrationToolbarProps extends CalibrationView {
  readonly zoom: number
  readonly onZoom: (zoom: number) => void
}

const readinessTones = { NOT_READY: "warning", READY: "success", EXPORTED: "neutral" } as const

const saveTexts = {
  clean: "calibration.save.clean",
  saving: "calibration.save.saving",
  saved: "calibration.save.saved",
  unsafe: "calibration.save.unsafeState",
} as const satisfies Record<SaveState, string>

/** What the deck is, whether it can go out, and the tools for the slide. */
export function CalibrationToolbar(props: CalibrationToolbarProps) {
  const readiness = () => props.calibration.readiness()
  const saveState = () => props.calibration.saveState()
  return (
    <header class="calibration__bar">
      <span class="calibration__version">
        {fillText(props.t("calibration.version"), { sequence: props.workspace.calibrationVersion.sequence })}
      </span>
      <h1>{props.t("calibration.title")}</h1>
      <p>{props.t("calibration.subtitle")}</p>
      <Show when={saveState() !== "saving"}>
        <span class="mark" data-tone={readinessTones[readiness()]}>
          {props.t(`calibration.readiness.${readiness()}`)}
        </span>
      </Show>
      <span class="calibration__saved" role="status" data-tone={saveState() === "unsafe" ? "danger" : undefined}>
        {props.t(saveTexts[saveState()])}
      </span>
      <Show when={props.calibration.working()}>
        <span class="mark" data-tone="accent" data-live="">
          {props.t("calibration.task.running")}
        </span>
      </Show>
      <div class="calibration__tools">
        <IconButton
          icon="undo"
          size="large"
          variant="ghost"
          {...named(props.t("calibration.undo"))}
          disabled={!props.calibration.canUndo()}
          onClick={() => void props.calibration.history("UNDO_DRAFT")}
        />
        <IconButton
          icon="redo"
          size="large"
          variant="ghost"
          {...named(props.t("calibration.redo"))}
          disabled={!props.calibration.canRedo()}
          onClick={() => void props.calibration.history("REDO_DRAFT")}
        />
        <label class="select-box">
          <select
            class="select"
            aria-label={props.t("calibration.zoom")}
            disabled={props.calibration.busy()}
            onChange={(event) => props.onZoom(Number(event.currentTarget.value))}
          >
            <For each={zooms}>
              {(zoom) => (
                <option value={zoom} selected={zoom === props.zoom}>
                  {zoom * 100}%
                </option>
              )}
            </For>
          </select>
          <Icon name="selector" size="small" />
        </label>
      </div>
    </header>
  )
}
