import { createMemo, Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { WorkflowSnapshot } from "@vantelo/contracts/workflowRun"
import {
  translateRecordKey,
  type TranslationKey,
  type VanteloTranslator,
} from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import { marked } from "../../session-ui/kit/flag.ts"
import { Notice } from "../../session-ui/kit/Notice.tsx"
import { createClock } from "./createClock.ts"
import type { SettingsSection } from "./SettingsRecoveryState.tsx"
import { formatWorkflowTime } from "./times.ts"
import { workflowProgressModel, workflowStepKey } from "./workflowProgress.ts"

interface WorkflowProgressPanelProps {
  readonly workflow: WorkflowSnapshot
  readonly busy: boolean
  readonly retryDisabled: boolean
  readonly resumeAvailable?: boolean
  readonly lastModelActivityAt?: string | undefined
  /** What the agent was doing, where the run's step covers several things. */
  readonly currentKey?: TranslationKey | undefined
  readonly t: VanteloTranslator
  readonly onRetry: () => void
  readonly onCancel: () => void
  readonly onReview?: (() => void) | undefined
  readonly onOpenSettings: (section: SettingsSection) => void
  readonly children?: JSX.Element
}

/** How a run stands: why it waits or has ended, since when, and what can be done. */
export function WorkflowProgressPanel(props: WorkflowProgressPanelProps) {
  const now = createClock()
  const view = createMemo(() =>
    workflowProgressModel(props.workflow, now(), {
      transitionPending: props.busy,
      lastModelActivityAt: props.lastModelActivityAt,
    }),
  )
  const actions = () => props.workflow.actions
  const canGoOn = () => view().showGoOn || (view().showContinueAfterCancel && props.resumeAvailable === true)
  return (
    <section class="run" data-status={props.workflow.status} data-live={marked(view().isActive)}>
      <header class="run__head">
        <h2 class="run__title">{props.t(view().titleKey)}</h2>
        <p class="run__current" role="status">
          {props.workflow.status === "COMPLETED"
            ? props.t("standard.generation.completed.description")
            : props.t(
                view().queuedKey ??
                  props.currentKey ??
                  workflowStepKey(props.workflow.currentStep?.type, props.workflow.routeId),
              )}
        </p>
        <Counts workflow={props.workflow} kind={view().progressKind} t={props.t} />
      </header>
      <Bar workflow={props.workflow} kind={view().progressKind} label={props.t(view().titleKey)} />
      {props.children}
      <div class="run__body">
        <Show when={view().showQualityDetail}>
          <p>{props.t("standard.workflow.qualityDetail")}</p>
        </Show>
        <Show when={view().descriptionKey}>{(key) => <p>{props.t(key())}</p>}</Show>
        <Show when={view().failureKey}>
          {(key) => (
            <Notice line tone={view().isActive ? "warning" : "danger"}>
              {translateRecordKey(props.t, key())}
            </Notice>
          )}
        </Show>
        <Show when={props.workflow.failure?.words}>{(words) => <blockquote>{words()}</blockquote>}</Show>
        <p class="run__times">
          <Time label={props.t("standard.workflow.lastProgress")} time={view().lastProgressAt} />
          <Time label={props.t("standard.workflow.heartbeat")} time={view().heartbeatAt} />
        </p>
        <Show when={view().slow}>
          <Notice line tone="warning">
            {props.t("standard.workflow.slow")}
          </Notice>
        </Show>
        <Show when={view().nextRetryAt}>
          {(time) => (
            <p class="run__times">
              <Time label={props.t("standard.workflow.nextRetry")} time={time()} />
            </p>
          )}
        </Show>
        <p class="run__note">{props.t("standard.workflow.safeClose")}</p>
      </div>
      <footer class="run__actions">
        <Show when={view().showReview && props.onReview}>
          {(review) => (
            <Button primary disabled={props.busy} onClick={() => review()()}>
              {props.t("quickGenerate.review")}
            </Button>
          )}
        </Show>
        <Show when={canGoOn()}>
          <Button primary disabled={props.busy || props.retryDisabled} onClick={() => props.onRetry()}>
            {props.t(actions().retry ? view().retryKey : "standard.workflow.resume")}
          </Button>
        </Show>
        <Show when={view().settingsSection}>
          {(section) => (
            <Button onClick={() => props.onOpenSettings(section())}>{props.t("shell.nav.settings")}</Button>
          )}
        </Show>
        <Show when={actions().cancel}>
          <Button busy={props.busy} onClick={() => props.onCancel()}>
            {props.t(props.busy ? "standard.workflow.cancelling" : "standard.workflow.cancel")}
          </Button>
        </Show>
        <Show when={actions().exportDiagnostics}>
          <p class="run__note">{props.t("standard.workflow.exportDiagnostics")}</p>
        </Show>
      </footer>
    </section>
  )
}

type ProgressKind = ReturnType<typeof workflowProgressModel>["progressKind"]

function Counts(props: {
  readonly workflow: WorkflowSnapshot
  readonly kind: ProgressKind
  readonly t: VanteloTranslator
}) {
  const counts = () => {
    const { completedSteps, totalSteps, completedPages, totalPages } = props.workflow.progress
    return props.kind === "steps" ? [completedSteps, totalSteps] : [completedPages, totalPages]
  }
  return (
    <p class="run__count" aria-live="polite" aria-atomic="true">
      {props.t(props.kind === "steps" ? "standard.workflow.steps" : "standard.workflow.pages")}{" "}
      <span>
        <b>{counts()[0]}</b>/{counts()[1]}
      </span>
    </p>
  )
}

function Bar(props: { readonly workflow: WorkflowSnapshot; readonly kind: ProgressKind; readonly label: string }) {
  const progress = () => props.workflow.progress
  return (
    <Show when={props.kind !== "indeterminate"} fallback={<progress class="progress" aria-label={props.label} />}>
      <progress
        class="progress"
        aria-label={props.label}
        max={Math.max(1, props.kind === "steps" ? progress().totalSteps : progress().totalPages)}
        value={props.kind === "steps" ? progress().completedSteps : progress().completedPages}
      />
    </Show>
  )
}

function Time(props: { readonly label: string; readonly time: string | undefined }) {
  return (
    <Show when={props.time}>
      {(time) => (
        <span>
          {props.label} <b>{formatWorkflowTime(time())}</b>
        </span>
      )}
    </Show>
  )
}
