import { createMemo, createSignal, flush, onSettled, Show, untrack } from "solid-js"
import { isPendingProposal } from "@vantelo/contracts/isPendingProposal"
import type { EditableSlideDocument } from "@vantelo/contracts/slideEditing"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import { flag } from "../../session-ui/kit/flag.ts"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { Notice } from "../../session-ui/kit/Notice.tsx"
import type { AgentThinkingTracker } from "../shared/AgentThinkingTracker.ts"
import type { DeliveryCalibrationUiService } from "../shared/deliveryCalibrationUiService.ts"
import { attachCalibrationWindowEvents } from "./attachCalibrationWindowEvents.ts"
import { CalibrationCanvas } from "./CalibrationCanvas.tsx"
import { CalibrationPanel } from "./CalibrationPanel.tsx"
import { CalibrationStrip } from "./CalibrationStrip.tsx"
import { CalibrationToolbar } from "./CalibrationToolbar.tsx"
import type { CalibrationView } from "./CalibrationView.ts"
import { createCalibration } from "./createCalibration.ts"
import { keepCentre } from "./keepCentre.ts"
import { keepFocus } from "./keepFocus.ts"

export interface DeliveryCalibrationPageProps {
  readonly projectId: string
  readonly service: DeliveryCalibrationUiService
  readonly thinking: AgentThinkingTracker
  readonly t: VanteloTranslator
  /** The words of a beautified deck stay as they are. */
  readonly preserveText: boolean
  readonly onUnsafeChange: (unsafe: boolean) => void
  readonly onOpenSettings: CalibrationView["onOpenSettings"]
}

/** The last stop before delivery: every slide in turn, changed by hand or on request, then exported. */
export function DeliveryCalibrationPage(props: DeliveryCalibrationPageProps) {
  const calibration = untrack(() =>
    createCalibration({
      projectId: props.projectId,
      service: props.service,
      preserveText: props.preserveText,
      onUnsafeChange: props.onUnsafeChange,
    }),
  )
  onSettled(() => attachCalibrationWindowEvents(calibration))
  return (
    <Show
      when={calibration.workspace()}
      fallback={
        <CalibrationState
          failed={calibration.failed()}
          isDiskFull={calibration.refusal() === "DISK_FULL"}
          t={props.t}
          onReload={() => void calibration.load()}
        />
      }
    >
      {(workspace) => (
        <CalibrationLayout
          calibration={calibration}
          workspace={workspace()}
          t={props.t}
          thinking={props.thinking}
          preserveText={props.preserveText}
          onOpenSettings={props.onOpenSettings}
        />
      )}
    </Show>
  )
}

type CanvasSize = EditableSlideDocument["canvas"]

interface CalibrationLayoutProps extends CalibrationView {
  readonly thinking: AgentThinkingTracker
  readonly preserveText: boolean
}

function CalibrationLayout(props: CalibrationLayoutProps) {
  let layout!: HTMLDivElement
  let stage!: HTMLElement
  const [zoom, setZoom] = createSignal(1)
  const zoomTo = (next: number) =>
    keepCentre(stage, () => {
      setZoom(next)
      flush()
    })
  const page = () => {
    const { pages, focus } = props.workspace
    return pages.find(({ id }) => id === focus.pageId) ?? pages[0]
  }
  const unsafe = () => props.calibration.saveState() === "unsafe"
  // All slides of a deck have one size: it stays while the next one is still to come.
  const canvas = createMemo<CanvasSize | undefined>((known) => props.workspace.editing?.document.canvas ?? known)
  onSettled(() => keepFocus(layout))
  return (
    <div
      ref={layout}
      class="calibration"
      data-proposal={isPendingProposal(props.workspace.proposal) ? "pending" : undefined}
    >
      <CalibrationToolbar {...props} zoom={zoom()} onZoom={zoomTo} />
      <Show when={unsafe() || props.calibration.actionFailed()}>
        <CalibrationNotices {...props} unsafe={unsafe()} />
      </Show>
      <CalibrationStrip
        pages={props.workspace.pages}
        active={page()?.id ?? ""}
        issues={props.workspace.issues}
        refused={props.calibration.refusedPages()}
        disabled={unsafe()}
        t={props.t}
        onPage={props.calibration.selectPage}
      />
      <section
        ref={stage}
        class="stage"
        aria-label={props.t("calibration.canvas")}
        aria-busy={flag(props.calibration.busy())}
        onClick={({ target }) => {
          if (!target.closest(".target")) props.calibration.select(undefined)
        }}
      >
        <div class="stage__slide" data-zoom={zoom()} data-width={canvas()?.width} data-height={canvas()?.height}>
          <Show when={page()?.previewUrl}>
            {(url) => (
              <CalibrationCanvas
                calibration={props.calibration}
                previewUrl={url()}
                disabled={props.calibration.busy()}
                t={props.t}
                onWrite={() => layout.querySelector<HTMLElement>(".fields__text textarea")?.focus()}
              />
            )}
          </Show>
        </div>
      </section>
      <CalibrationPanel
        {...props}
        thinking={props.thinking.signal()}
        onReturn={() => {
          const element = stage.querySelector<HTMLElement>(".target[aria-pressed=true]")
          element?.focus()
          return element !== null
        }}
      />
    </div>
  )
}

function CalibrationNotices(props: CalibrationView & { readonly unsafe: boolean }) {
  const advice = () => {
    if (props.calibration.refusal() === "DISK_FULL") return "diskFull"
    return props.calibration.retryFailed() ? "failedAgain" : "unsafeDetail"
  }
  return (
    <div class="calibration__notices">
      <Show when={props.unsafe}>
        <Notice tone="danger">
          <p>
            <strong>{props.t("calibration.save.unsafe")}</strong> {props.t(`calibration.save.${advice()}`)}
          </p>
          <Button onClick={() => void props.calibration.history("RETRY_DRAFT_SAVE")}>
            {props.t("calibration.save.retry")}
          </Button>
        </Notice>
      </Show>
      <Show when={props.calibration.actionFailed()}>
        <Notice tone="danger">{props.t("calibration.action.failed")}</Notice>
      </Show>
    </div>
  )
}

interface CalibrationStateProps {
  readonly failed: boolean
  readonly isDiskFull: boolean
  readonly t: VanteloTranslator
  readonly onReload: () => void
}

function CalibrationState(props: CalibrationStateProps) {
  const failure = () => (props.isDiskFull ? "calibration.history.DISK_FULL" : "calibration.loadError")
  return (
    <div
      class="empty calibration__state"
      role={props.failed ? "alert" : "status"}
      data-tone={props.failed ? "danger" : undefined}
    >
      <span class="empty__slide">
        <Icon name={props.failed ? "warning" : "slides"} />
      </span>
      <p class={props.failed ? "empty__title" : "waiting"}>
        {props.t(props.failed ? failure() : "calibration.loading")}
      </p>
      <Show when={props.failed}>
        <Button onClick={() => props.onReload()}>{props.t("calibration.retry")}</Button>
      </Show>
    </div>
  )
}
