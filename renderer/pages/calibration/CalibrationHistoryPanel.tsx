import { For, onSettled, Show } from "solid-js"
import type { JSX } from "@solidjs/web"
import type { VanteloExportTask } from "@vantelo/contracts/export"
import { isPendingProposal } from "@vantelo/contracts/isPendingProposal"
import { fillText } from "../../localisation/fillText.ts"
import { translateRecordKey, type TranslationKey } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import { IconButton } from "../../session-ui/kit/IconButton.tsx"
import { named } from "../../session-ui/kit/named.ts"
import { Notice } from "../../session-ui/kit/Notice.tsx"
import { pageLocale } from "../shared/times.ts"
import { exportFailure } from "./calibrationTexts.ts"
import type { CalibrationView } from "./CalibrationView.ts"

interface CalibrationHistoryPanelProps extends CalibrationView {
  readonly disabled: boolean
}

/** The way out of the page, and the way back to earlier versions. */
export function CalibrationHistoryPanel(props: CalibrationHistoryPanelProps) {
  const unavailable = () => props.disabled || props.calibration.historyBusy()
  const exported = () => props.calibration.readiness() === "EXPORTED"
  // The check would refuse the same slides again. It looks anew once something has changed.
  const refused = () =>
    props.workspace.readiness.blockers.includes("BLOCKING_ISSUES_PRESENT") && props.calibration.saveState() === "clean"
  return (
    <section class="panel__section history">
      <h2>{props.t("calibration.history.title")}</h2>
      <Show when={props.calibration.historyFailure()}>
        {(failure) => (
          <InSight>
            <Notice tone="danger">{props.t(`calibration.history.${failure()}`)}</Notice>
          </InSight>
        )}
      </Show>
      <Button
        primary
        disabled={unavailable() || isPendingProposal(props.workspace.proposal) || exported() || refused()}
        onClick={() => void props.calibration.exportDeck()}
      >
        {props.t("calibration.export.action")}
      </Button>
      <Show when={exported()}>
        <p class="field__hint">{props.t("calibration.export.alreadyExported")}</p>
      </Show>
      <Show when={props.calibration.preparingExport()}>
        <InSight>
          <p class="field__hint waiting" role="status">
            {props.t("calibration.export.preparing")}
          </p>
        </InSight>
      </Show>
      <Show when={props.calibration.exportTask()}>
        {(task) => (
          <InSight>
            <ExportProgress {...props} task={task()} />
          </InSight>
        )}
      </Show>
      <Timeline {...props} disabled={unavailable()} />
      <Show
        when={props.workspace.exports.length > 0}
        fallback={<p class="field__hint">{props.t("calibration.export.empty")}</p>}
      >
        <ExportVersions {...props} disabled={unavailable()} />
      </Show>
      <Show when={props.calibration.copied()}>
        <InSight>
          <Notice line tone="success">
            {props.t("calibration.export.copied")}
          </Notice>
        </InSight>
      </Show>
    </section>
  )
}

/** What a click has brought about. The panel is long, and its answer would come below the edge. */
function InSight(props: { readonly children: JSX.Element }) {
  let answer!: HTMLDivElement
  onSettled(() => void answer.scrollIntoView({ block: "nearest" }))
  return <div ref={answer}>{props.children}</div>
}

const dateAndTime = (time: string) => new Date(time).toLocaleString(pageLocale())

function Timeline(props: CalibrationHistoryPanelProps) {
  const earlierVersion = (entry: (typeof props.workspace.timeline)[number]) =>
    entry.type === "VERSION_CREATED" && entry.calibrationVersionId !== props.workspace.calibrationVersion.id
      ? entry.calibrationVersionId
      : undefined
  return (
    <ol class="timeline">
      <For each={props.workspace.timeline} keyed={(entry) => entry.id}>
        {(entry) => (
          <li data-type={entry().type}>
            <span>{translateRecordKey(props.t, entry().summary)}</span>
            <time datetime={entry().occurredAt}>{dateAndTime(entry().occurredAt)}</time>
            <Show when={earlierVersion(entry())}>
              {(versionId) => (
                <Button
                  quiet
                  aria-description={dateAndTime(entry().occurredAt)}
                  disabled={props.disabled}
                  onClick={() => void props.calibration.restore(versionId())}
                >
                  {props.t("calibration.history.restore")}
                </Button>
              )}
            </Show>
          </li>
        )}
      </For>
    </ol>
  )
}

const versionActions = [
  ["open", "square-arrow-top-right"],
  ["reveal", "folder"],
  ["saveAs", "download"],
] as const

function ExportVersions(props: CalibrationHistoryPanelProps) {
  const nameOf = ({ version }: { readonly version: number }) =>
    fillText(props.t("calibration.export.version"), { version })
  return (
    <ul class="exports">
      <For each={props.workspace.exports} keyed={({ id }) => id}>
        {(exported) => (
          <li>
            <span>{nameOf(exported())}</span>
            <Show when={exported().legacySnapshot}>
              <small>{props.t("calibration.export.legacy")}</small>
            </Show>
            <For each={versionActions}>
              {([action, icon]) => (
                <IconButton
                  icon={icon}
                  variant="ghost"
                  {...named(props.t(`calibration.export.${action}`))}
                  aria-description={nameOf(exported())}
                  disabled={props.disabled}
                  onClick={() => void props.calibration.exportVersion(action, exported().id)}
                />
              )}
            </For>
          </li>
        )}
      </For>
    </ul>
  )
}

const tones = { SAVED: "success", FAILED: "danger" } as const

/** While it runs, its phase says more than its status. */
const stageKey = ({ status, phase, failure }: VanteloExportTask): TranslationKey => {
  if (status === "RUNNING") return `calibration.export.task.${phase === "FINISHED" ? "SAVED" : phase}`
  return `calibration.export.task.${exportFailure(failure?.code) ?? status}`
}

function ExportProgress(props: CalibrationView & { readonly task: VanteloExportTask }) {
  return (
    <div
      class="export-task"
      role={props.task.status === "FAILED" ? "alert" : "status"}
      data-tone={tones[props.task.status as keyof typeof tones]}
    >
      <p>{props.t(stageKey(props.task))}</p>
      <Show when={props.task.canCancel}>
        <Button onClick={() => void props.calibration.cancelExport()}>
          {props.t("calibration.export.task.cancel")}
        </Button>
      </Show>
      <progress
        class="progress"
        max={props.task.progress.totalSteps}
        value={props.task.progress.completedSteps}
        aria-label={props.t("calibration.export.task.progressLabel")}
      />
    </div>
  )
}
