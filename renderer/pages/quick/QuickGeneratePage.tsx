import { createEffect, createMemo, createSignal, flush, Show, untrack } from "solid-js"
import { QUICK_GENERATION_DEFAULT_PAGE_COUNT, type QuickGenerationWorkspace } from "@vantelo/contracts/quickGeneration"
import { isGoingOn } from "@vantelo/contracts/runOutlook"
import type { TranslationKey, VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { Button } from "../../session-ui/kit/Button.tsx"
import { EmptyState } from "../../session-ui/kit/EmptyState.tsx"
import { flag } from "../../session-ui/kit/flag.ts"
import { PageHead } from "../../session-ui/kit/PageHead.tsx"
import { codeOf } from "../shared/answers.ts"
import type { AgentThinkingTracker } from "../shared/AgentThinkingTracker.ts"
import { createActions } from "../shared/createActions.ts"
import { createLoader, type Loader } from "../shared/createLoader.ts"
import { explainedFailure } from "../shared/explainedFailure.ts"
import type { QuickGenerationUiService } from "../shared/quickGenerationUiService.ts"
import { createTimer } from "../shared/createTimer.ts"
import type { SettingsSection } from "../shared/SettingsRecoveryState.tsx"
import { SlideFrames } from "../shared/SlideFrames.tsx"
import { NotLoaded } from "../shared/StagedPage.tsx"
import { offersToGoOn } from "../shared/workflowProgress.ts"
import { BriefComposer } from "./BriefComposer.tsx"
import { BriefSummary } from "./BriefSummary.tsx"
import { GenerationStatus } from "./GenerationStatus.tsx"
import {
  clampPageCount,
  persistedQuickGenerationPageCount,
  quickGenerationSettingsTarget,
  shownWorkflow,
  validateQuickGenerateInput,
} from "./quickGeneration.ts"
import { type DeckWish, keepWish, readWish } from "./storedBrief.ts"

interface QuickGeneratePageProps {
  readonly projectId: string
  readonly service: QuickGenerationUiService
  readonly thinking?: AgentThinkingTracker | undefined
  readonly t: VanteloTranslator
  readonly needsModel: boolean
  readonly onOpenSettings: (section: SettingsSection) => void
  readonly onReview: () => void
}

const REFRESH_MS = 1000

/** After as many answers that didn't come, what is shown looks like work and may be none. */
const MISSES_TO_TELL = 3

/** A brief becomes a deck: written on the left, generated on the right. */
export function QuickGeneratePage(props: QuickGeneratePageProps) {
  const workspace = createLoader(
    () => untrack(() => props.service.load(props.projectId)),
    () => props.projectId,
  )
  /** In another window, while this one shows the project. */
  const deleted = () => workspace.failure() === "PROJECT_NOT_FOUND"
  const wish = createLoader(readWish, () => props.projectId)
  const [outdated, setOutdated] = createSignal(false)
  let misses = 0
  let following = false
  const follow = async () => {
    // An answer that takes long to fail is one miss, not many.
    if (following) return
    following = true
    await workspace.refresh()
    following = false
    flush()
    misses = workspace.failed() ? misses + 1 : 0
    setOutdated(misses >= MISSES_TO_TELL)
  }
  // Also while nothing runs: a start can come from another window, and the engine may still be looking for its tools.
  createTimer(REFRESH_MS, () => void follow())
  return (
    <div class="page quick" data-view={viewOf(workspace.value())}>
      <PageHead title={props.t("quickGenerate.title")} description={props.t("quickGenerate.subtitle")} />
      <Show
        when={!deleted() && wish.value() && workspace.value()}
        fallback={<MissingDeck workspace={workspace} deleted={deleted()} t={props.t} />}
      >
        {(current) => (
          <GenerationForm
            {...props}
            workspace={current()}
            outdated={outdated()}
            loader={workspace}
            wish={wish.value()!}
          />
        )}
      </Show>
    </div>
  )
}

/** The page has three shapes: a form, a form below the reason why a run broke off, and the deck in the making. */
const viewOf = (workspace: QuickGenerationWorkspace | undefined) => {
  if (!workspace) return "form"
  if (isGoingOn(workspace.activity) || workspace.activity.state === "completed") return "deck"
  return shownWorkflow(workspace) ? "recovery" : "form"
}

interface GenerationFormProps extends QuickGeneratePageProps {
  readonly workspace: QuickGenerationWorkspace
  /** Whether nothing has been heard of the run for a while. */
  readonly outdated: boolean
  readonly loader: Loader<QuickGenerationWorkspace>
  /** As it was when the page opened. */
  readonly wish: DeckWish
}

function GenerationForm(props: GenerationFormProps) {
  const [prompt, setPrompt] = createSignal(untrack(() => props.wish.brief))
  const [pageCount, setPageCount] = createSignal(
    untrack(() => props.wish.pageCount) || String(QUICK_GENERATION_DEFAULT_PAGE_COUNT),
  )
  const [actionError, setActionError] = createSignal<TranslationKey>()
  const { running: action, createAction } = createActions<"start" | "stop">()
  const busy = () => action() !== undefined
  const running = createMemo(() => isGoingOn(props.workspace.activity))
  const settings = () => quickGenerationSettingsTarget(props.workspace, props.needsModel)
  const completed = () => props.workspace.activity.state === "completed"
  const workflow = () => shownWorkflow(props.workspace)
  const goesOnInPanel = () => {
    const run = workflow()
    return run !== undefined && offersToGoOn(run)
  }
  const startable = () =>
    validateQuickGenerateInput(prompt(), Number(pageCount())) && props.workspace.capabilities.start.available

  // The number of slides belongs to the deck as soon as there is one.
  createEffect(
    () => persistedQuickGenerationPageCount(props.workspace),
    (count) => {
      if (count !== undefined) setPageCount(String(count))
    },
  )

  // Another window may have done what failed here.
  createEffect(running, () => void setActionError(undefined), { defer: true })

  const writePrompt = (text: string) => {
    setPrompt(text)
    void keepWish(props.projectId, "brief", text)
    setActionError(undefined)
  }
  const writePageCount = (text: string) => {
    setPageCount(text)
    void keepWish(props.projectId, "pageCount", text)
    setActionError(undefined)
  }
  const perform = async (name: string, call: () => Promise<QuickGenerationWorkspace>) => {
    setActionError(undefined)
    try {
      props.loader.accept(await call())
    } catch (error) {
      console.error(`quick generation ${name} failed`, error)
      await props.loader.reload()
      flush()
      // Another window may have been faster.
      if (running() === (name === "start")) return
      if (name === "start") props.thinking?.preview("failed")
      setActionError(explainedFailure(codeOf(error)) ?? "quickGenerate.error")
    }
  }
  const start = createAction("start", async () => {
    if (!startable() || running()) return
    const { projectId, projectRevision } = props.workspace
    const request = { projectId, projectRevision, prompt: prompt().trim(), pageCount: Number(pageCount()) }
    props.thinking?.preview("session")
    await perform("start", () => props.service.start(request))
  })
  const stop = createAction("stop", async () => {
    if (running()) await perform("stop", () => props.service.stop(props.projectId))
  })

  const loadPictures = () => props.service.loadPictures(props.projectId)
  const status = () => (
    <GenerationStatus
      workspace={props.workspace}
      outdated={props.outdated}
      actionError={actionError()}
      busy={busy()}
      retryDisabled={!startable()}
      thinking={props.thinking?.signal()}
      running={running()}
      settings={settings()}
      loadPictures={loadPictures}
      t={props.t}
      onRetry={() => void start()}
      onCancel={() => void stop()}
      onReview={props.onReview}
      onOpenSettings={props.onOpenSettings}
    />
  )
  return (
    <form
      class="quick__form"
      aria-busy={flag(running())}
      onSubmit={(event) => {
        event.preventDefault()
        void start()
      }}
    >
      <Show when={workflow() && !running()}>{status()}</Show>
      <Show
        when={running() || completed()}
        fallback={
          <BriefComposer
            prompt={prompt()}
            pageCount={pageCount()}
            current={props.workspace}
            locked={persistedQuickGenerationPageCount(props.workspace) !== undefined}
            t={props.t}
            onPrompt={writePrompt}
            onPageCount={writePageCount}
            onAdjust={(step) => writePageCount(String(clampPageCount(Number(pageCount()) + step)))}
          />
        }
      >
        <BriefSummary
          prompt={prompt()}
          pageCount={pageCount()}
          canvasFormat={props.workspace.canvasFormat}
          t={props.t}
        />
      </Show>
      <Show when={!workflow() || running()}>{status()}</Show>
      <Show when={running() && !workflow()}>
        <Button class="quick__stop" disabled={busy()} onClick={() => void stop()}>
          {props.t("quickGenerate.stop")}
        </Button>
      </Show>
      <Show when={!running() && !completed() && !goesOnInPanel()}>
        <footer class="quick__start">
          <p>{props.t("quickGenerate.info.summary")}</p>
          <Button type="submit" primary={settings() === undefined} disabled={!startable()} busy={busy()}>
            {props.t(busy() ? "quickGenerate.submitting" : "quickGenerate.submit")}
          </Button>
        </footer>
      </Show>
      <Show when={!running() && !completed()}>
        <SlideFrames
          total={clampPageCount(Number(pageCount()))}
          completed={props.workspace.workflow?.progress.completedPages ?? 0}
          loadPictures={loadPictures}
          shape="strip"
        />
      </Show>
    </form>
  )
}

interface MissingDeckProps {
  readonly workspace: Loader<QuickGenerationWorkspace>
  readonly deleted: boolean
  readonly t: VanteloTranslator
}

function MissingDeck(props: MissingDeckProps) {
  return (
    <Show
      when={props.deleted}
      fallback={
        <NotLoaded
          snapshot={props.workspace}
          title={props.t("quickGenerate.loadError.title")}
          description={props.t("quickGenerate.loadError")}
          retry={props.t("quickGenerate.retry")}
        >
          <QuickGenerateSkeleton label={props.t("quickGenerate.loading")} />
        </NotLoaded>
      }
    >
      <EmptyState
        icon="folder"
        title={props.t("quickGenerate.deleted.title")}
        description={props.t("quickGenerate.deleted")}
      />
    </Show>
  )
}

/** Where the brief and the frames will stand. */
function QuickGenerateSkeleton(props: { readonly label: string }) {
  return (
    <div class="quick__form quick__skeleton" role="status" aria-label={props.label}>
      <div class="skeleton" />
      <div class="skeleton" />
      <SlideFrames total={8} shape="strip" />
    </div>
  )
}
