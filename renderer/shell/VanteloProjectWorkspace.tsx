import { Match, Show, Switch, untrack } from "solid-js"
import { Dynamic } from "@solidjs/web"
import type { VanteloProjectContext } from "@vantelo/contracts/projectChannels"
import type {
  VanteloAgentThinking,
  VanteloModelSettingsArea,
  VanteloTemplates,
  VanteloWorkspaces,
} from "../bridge/VanteloBridge.ts"
import type { VanteloTranslator } from "../localisation/VanteloTranslator.ts"
import { createAgentThinkingTracker } from "../pages/shared/AgentThinkingTracker.ts"
import { requireData } from "../pages/shared/answers.ts"
import { createLoader } from "../pages/shared/createLoader.ts"
import { createTimer } from "../pages/shared/createTimer.ts"
import { EmptyState } from "../session-ui/kit/EmptyState.tsx"
import type { VanteloView } from "./navigation.ts"
import { PendingWorkspace } from "./PendingWorkspace.tsx"
import { createWorkspaceServices, workspacePages, type WorkspacePageProps } from "./workspacePages.tsx"

interface ProjectWorkspaceProps extends Pick<WorkspacePageProps, "onOpenSettings" | "onReview" | "onUnsafeChange"> {
  readonly view: VanteloView
  readonly context: VanteloProjectContext | undefined
  readonly workspaces: VanteloWorkspaces
  readonly templates: VanteloTemplates
  readonly agentThinking: VanteloAgentThinking
  readonly modelSettings: VanteloModelSettingsArea
  readonly t: VanteloTranslator
  readonly onBack: () => void
}

/** The page of the open project. Every visit of a page starts it anew. */
export function VanteloProjectWorkspace(props: ProjectWorkspaceProps) {
  const services = untrack(() => createWorkspaceServices(props.workspaces, props.templates))
  return (
    <Show
      when={props.context}
      keyed
      fallback={<PendingWorkspace view={props.view} t={props.t} onBack={() => props.onBack()} />}
    >
      {(context) => <ProjectPage {...props} context={context} services={services} />}
    </Show>
  )
}

type ProjectPageProps = ProjectWorkspaceProps & {
  readonly context: VanteloProjectContext
  readonly services: WorkspacePageProps["services"]
}

function ProjectPage(props: ProjectPageProps) {
  const { project, workspace } = untrack(() => props.context)
  const thinking = createAgentThinkingTracker({
    service: untrack(() => props.agentThinking),
    projectId: project.id,
  })
  const needsModel = createLoader(async () => {
    const { settings, hasModelOfItsOwn } = await requireData(untrack(() => props.modelSettings).get())
    return !settings?.configured && !hasModelOfItsOwn
  })
  return (
    <Switch fallback={<PendingWorkspace view={workspace} t={props.t} />}>
      <Match when={workspace === "calibration" && !props.context.hasFinishedSlides}>
        <CalibrationWithoutSlides
          projectId={project.id}
          generation={props.services.quick}
          t={props.t}
          onFinished={props.onReview}
        />
      </Match>
      <Match when={workspacePages[workspace]}>
        {(page) => (
          <Dynamic
            component={page()}
            project={project}
            services={props.services}
            thinking={thinking}
            t={props.t}
            needsModel={needsModel.value() === true}
            onOpenSettings={props.onOpenSettings}
            onReview={props.onReview}
            onUnsafeChange={props.onUnsafeChange}
          />
        )}
      </Match>
    </Switch>
  )
}

interface CalibrationWithoutSlidesProps {
  readonly projectId: string
  readonly generation: WorkspacePageProps["services"]["quick"]
  readonly t: VanteloTranslator
  readonly onFinished: () => void
}

const REFRESH_MS = 2000

/** Waits for the slides, and makes room for them. */
function CalibrationWithoutSlides(props: CalibrationWithoutSlidesProps) {
  const look = async () => {
    const { activity } = await props.generation.load(props.projectId)
    if (activity.state === "completed") props.onFinished()
  }
  // The next look may succeed.
  createTimer(REFRESH_MS, () => void look().catch(() => {}))
  return (
    <EmptyState
      alone
      icon="slides"
      eyebrow={props.t("shell.workspace.calibration.title")}
      title={props.t("calibration.emptyProject.title")}
      description={props.t("calibration.emptyProject.description")}
    />
  )
}
