import { createEffect, Show } from "solid-js"
import type { DeliveryCalibrationWorkspace } from "@vantelo/contracts/calibration"
import { fillText } from "../../localisation/fillText.ts"
import { translateRecordKey } from "../../localisation/VanteloTranslator.ts"
import type { AgentThinkingSignal } from "../shared/AgentThinkingTracker.ts"
import { CalibrationFields } from "./CalibrationFields.tsx"
import { CalibrationHistoryPanel } from "./CalibrationHistoryPanel.tsx"
import { CalibrationProposalPanel } from "./CalibrationProposalPanel.tsx"
import type { CalibrationView } from "./CalibrationView.ts"

interface CalibrationPanelProps extends CalibrationView {
  readonly thinking: AgentThinkingSignal | undefined
  readonly preserveText: boolean
  /** Leads back to the selected element, and tells whether it is on the slide. */
  readonly onReturn: () => boolean
}

/** From the next step down to the values of the selected element, which stay in view while the rest scrolls. */
export function CalibrationPanel(props: CalibrationPanelProps) {
  const disabled = () => props.calibration.busy() || props.calibration.saveState() === "unsafe"
  const element = () => props.calibration.selectedElement()
  const missingEditor = () => {
    // While the page turns nobody knows yet, and most pages can be edited.
    if (props.calibration.turning()) return "calibration.selectElement"
    const { pages, focus } = props.workspace
    const directEdit = pages.find(({ id }) => id === focus.pageId)?.capabilities.directEdit
    const isPlain = directEdit?.available === false && directEdit.reason === "NO_EDITABLE_ELEMENTS"
    if (!isPlain) return "calibration.noDirectEdit"
    return props.calibration.canUndo() ? "calibration.nothingLeft" : "calibration.nothingEditable"
  }
  return (
    <aside class="panel" aria-label={props.t("calibration.panel")}>
      <div class="panel__scroll">
        <ReviewQueue {...props} />
        <CalibrationProposalPanel {...props} disabled={disabled()} />
        <CalibrationHistoryPanel {...props} disabled={disabled()} />
      </div>
      <section
        class={["panel__section panel__adjust", { panel__line: !element() }]}
        onKeyDown={(event) => {
          if (event.key === "Escape" && props.onReturn()) event.preventDefault()
        }}
      >
        <h2>{props.t("calibration.quickAdjust")}</h2>
        <Show when={props.workspace.editing} fallback={<p>{props.t(missingEditor())}</p>}>
          {(editing) => (
            <Show when={element()} fallback={<NothingSelected {...props} />}>
              {(selected) => (
                <CalibrationFields
                  element={selected()}
                  images={editing().imageResources}
                  disabled={disabled()}
                  removable={props.calibration.canRemove(selected())}
                  preserveText={props.preserveText}
                  t={props.t}
                  onChange={props.calibration.change}
                />
              )}
            </Show>
          )}
        </Show>
      </section>
    </aside>
  )
}

function NothingSelected(props: CalibrationView) {
  return (
    <Show when={!props.calibration.busy()} fallback={<p>{props.t("calibration.adjustLater")}</p>}>
      <p>
        {props.t("calibration.selectElement")}{" "}
        <Show when={props.calibration.background()}>
          {(background) => (
            <button type="button" class="link" onClick={() => props.calibration.select(background().id)}>
              {props.t("calibration.background")}
            </button>
          )}
        </Show>
      </p>
    </Show>
  )
}

type QueueItem = DeliveryCalibrationWorkspace["queue"][number]

const tones: Readonly<Record<QueueItem["kind"], string>> = {
  BLOCKING_ISSUE: "danger",
  PROPOSAL: "warning",
  WARNING: "warning",
  REVIEW_CONFIRM: "neutral",
  EXPORT: "success",
}

/** One thing at a time: the most urgent. */
const activeCalibrationQueue = ({ queue }: DeliveryCalibrationWorkspace): QueueItem | undefined =>
  queue.toSorted((one, other) => one.priority - other.priority)[0]

/** Instead of an export that has to wait. */
const unsaved = {
  kind: "REVIEW_CONFIRM",
  title: "calibration.queue.review.title",
  recommendedAction: "calibration.save.unsafeDetail",
} as const

const offSlide = {
  kind: "BLOCKING_ISSUE",
  id: "off-slide",
  title: "calibration.issue.textBounds",
  recommendedAction: "calibration.queue.offSlide.action",
} as const

function ReviewQueue(props: CalibrationView) {
  let section!: HTMLElement
  const item = () => {
    const next = activeCalibrationQueue(props.workspace)
    if (next?.kind !== "EXPORT" && next?.kind !== "WARNING") return next
    if (props.calibration.saveState() === "unsafe") return { ...next, ...unsaved }
    const [pageId] = props.calibration.refusedPages()
    return pageId === undefined ? next : { ...next, ...offSlide, pageId }
  }
  /** What the check has found is on one slide, which may not be the one in view. */
  const titleOf = ({ kind, pageId, title }: QueueItem) => {
    const status = translateRecordKey(props.t, title)
    const page = kind === "PROPOSAL" ? undefined : props.workspace.pages.find(({ id }) => id === pageId)
    return page ? fillText(props.t("calibration.proposal.page"), { index: page.pageIndex, status }) : status
  }
  // Why an export was refused has to be seen, wherever the panel is scrolled to.
  createEffect(
    () => item()?.kind === "BLOCKING_ISSUE" && item()?.id,
    (blocking) => {
      if (blocking) section.scrollIntoView?.({ block: "nearest" })
    },
  )
  return (
    <section
      ref={section}
      role="status"
      class="panel__section panel__line"
      data-tone={tones[item()?.kind ?? "REVIEW_CONFIRM"]}
    >
      <h2>{props.t("calibration.queue")}</h2>
      <Show when={item()} fallback={<p>{props.t("calibration.queue.empty")}</p>}>
        {(next) => (
          <>
            <strong>{titleOf(next())}</strong>
            <p>{translateRecordKey(props.t, next().recommendedAction)}</p>
          </>
        )}
      </Show>
    </section>
  )
}
