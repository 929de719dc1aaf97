import { createMemo, Show } from "solid-js"
import type { QuickGenerationWorkspace } from "@vantelo/contracts/quickGeneration"
import type { SlidePicture } from "@vantelo/contracts/slidePictures"
import { fillText } from "../../localisation/fillText.ts"
import type { TranslationKey, VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { Notice, type Tone } from "../../session-ui/kit/Notice.tsx"
import { generationActivity } from "../shared/agentActivity.ts"
import { AgentActivityPanel } from "../shared/AgentActivityPanel.tsx"
import type { AgentThinkingSignal } from "../shared/AgentThinkingTracker.ts"
import { SettingsRecoveryState, type SettingsSection } from "../shared/SettingsRecoveryState.tsx"
import { SlideFrames } from "../shared/SlideFrames.tsx"
import { Thinking } from "../shared/Thinking.tsx"
import { WorkflowProgressPanel } from "../shared/WorkflowProgressPanel.tsx"
import { latestTimestamp, offersToGoOn } from "../shared/workflowProgress.ts"
import { shownWorkflow } from "./quickGeneration.ts"

interface GenerationStatusProps {
  readonly workspace: QuickGenerationWorkspace
  readonly outdated: boolean
  readonly actionError: TranslationKey | undefined
  readonly busy: boolean
  readonly retryDisabled: boolean
  readonly thinking: AgentThinkingSignal | undefined
  readonly running: boolean
  /** Where something has to be set up before a deck can be made. */
  readonly settings: SettingsSection | undefined
  readonly loadPictures: () => Promise<readonly SlidePicture[]>
  readonly t: VanteloTranslator
  readonly onRetry: () => void
  readonly onCancel: () => void
  readonly onReview: () => void
  readonly onOpenSettings: (section: SettingsSection) => void
}

const missing = { model: "modelMissing", runtime: "runtimeUnavailable" } as const

/** Everything about the run: what the agent thinks and does, what went wrong, and how it ended. */
export function GenerationStatus(props: GenerationStatusProps) {
  const activity = () => props.workspace.activity
  const workflow = createMemo(() => shownWorkflow(props.workspace))
  const total = () => activity().totalPages ?? props.workspace.pageCount
  /** The run's step changes with every sign of life of the application, which says nothing about the agent. */
  const heardAt = () => {
    const { lastProgressAt, updatedAt } = activity()
    const progressAt = lastProgressAt ?? updatedAt
    return progressAt && latestTimestamp(progressAt, props.thinking?.at)
  }
  const currentKey = () => {
    const { step } = activity()
    return step && (`agentActivity.generation.current.${step}` as const)
  }
  /** A run that is stopped in its very last step leaves no paused project, but a deck without its file. */
  const stopped = () => activity().state === "paused" || activity().state === "cancelled"
  const hasSlides = () => (props.workspace.workflow?.progress.completedPages ?? activity().completedPages ?? 0) > 0
  return (
    <div class="generation" data-state={activity().state}>
      <Show when={props.running && props.outdated}>
        <Notice line tone="warning">
          {props.t("quickGenerate.outdated")}
        </Notice>
      </Show>
      <Show when={props.running && activity().unreachableModel}>
        {(address) => (
          <SettingsRecoveryState
            title={props.t("quickGenerate.modelUnreachable.title")}
            description={fillText(props.t("quickGenerate.modelUnreachable"), { address: address() })}
            settingsSection="model"
            t={props.t}
            onOpenSettings={props.onOpenSettings}
          />
        )}
      </Show>
      <Thinking active signal={props.running ? props.thinking : undefined} t={props.t} />
      <Show when={props.actionError}>
        {(text) => <Told tone="danger" title="quickGenerate.error.title" text={text()} t={props.t} />}
      </Show>
      <Show when={props.settings}>
        {(section) => (
          <SettingsRecoveryState
            title={props.t(`quickGenerate.${missing[section()]}.title`)}
            description={props.t(`quickGenerate.${missing[section()]}`)}
            settingsSection={section()}
            t={props.t}
            onOpenSettings={props.onOpenSettings}
          />
        )}
      </Show>
      <Show when={workflow()}>
        {(run) => (
          <>
            <WorkflowProgressPanel
              workflow={run()}
              busy={props.busy}
              retryDisabled={props.retryDisabled}
              lastModelActivityAt={props.thinking?.at}
              currentKey={currentKey()}
              t={props.t}
              onRetry={props.onRetry}
              onCancel={props.onCancel}
              onOpenSettings={props.onOpenSettings}
            >
              <Show when={props.running}>
                <SlideFrames
                  total={run().progress.totalPages}
                  completed={run().progress.completedPages}
                  next="waiting"
                  loadPictures={props.loadPictures}
                  shape="square"
                />
              </Show>
            </WorkflowProgressPanel>
            <Show when={run().failure?.code === "WORKFLOW_RESUME_UNSUPPORTED"}>
              <p class="run__note">{props.t("quickGenerate.closedMeanwhile")}</p>
            </Show>
            <Show when={props.retryDisabled && offersToGoOn(run())}>
              <p class="run__note">{props.t("quickGenerate.retryPromptRequired")}</p>
            </Show>
          </>
        )}
      </Show>
      <Show when={!workflow() && props.running}>
        <AgentActivityPanel
          activity={generationActivity({ ...activity(), updatedAt: heardAt() }, props.workspace.pageCount)}
          t={props.t}
        >
          <SlideFrames
            total={total()}
            completed={activity().completedPages ?? 0}
            next={activity().step === "authoring" ? "live" : undefined}
            loadPictures={props.loadPictures}
            shape="square"
          />
        </AgentActivityPanel>
      </Show>
      <Show when={!workflow() && stopped() && !props.settings}>
        <Told
          tone="neutral"
          title="quickGenerate.paused.title"
          text={hasSlides() ? "quickGenerate.paused" : "quickGenerate.noSlides"}
          t={props.t}
        />
      </Show>
      <Show when={!workflow() && activity().state === "failed"}>
        <Told
          tone="danger"
          title="quickGenerate.incomplete.title"
          text={hasSlides() ? "quickGenerate.incomplete" : "quickGenerate.noSlides"}
          t={props.t}
        />
      </Show>
      <Show when={activity().state === "completed"}>
        <section class="run" data-status="COMPLETED">
          <header class="run__head" role="alert">
            <h2 class="run__title">{props.t("quickGenerate.completed.title")}</h2>
            <p class="run__current">{props.t("quickGenerate.success")}</p>
            <p class="run__count">
              <b>{props.workspace.pageCount}</b> {props.t("quickGenerate.completed.pages")}
            </p>
            <Button primary class="run__review" onClick={() => props.onReview()}>
              {props.t("quickGenerate.review")}
              <Icon name="arrow-right" />
            </Button>
          </header>
          <SlideFrames
            total={props.workspace.pageCount}
            completed={props.workspace.pageCount}
            loadPictures={props.loadPictures}
            shape="square"
          />
        </section>
      </Show>
    </div>
  )
}

function Told(props: {
  readonly tone: Tone
  readonly title: TranslationKey
  readonly text: TranslationKey
  readonly t: VanteloTranslator
}) {
  return (
    <Notice tone={props.tone}>
      <div>
        <strong>{props.t(props.title)}</strong>
        <p>{props.t(props.text)}</p>
      </div>
    </Notice>
  )
}
