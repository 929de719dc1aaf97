import { Match, Show, Switch, untrack } from "solid-js"
import { Dynamic } from "@solidjs/web"
import type { ProjectStatus } from "@vantelo/contracts/project"
import type { VanteloProjectContext } from "@vantelo/contracts/projectChannels"
import type { VanteloAgentThinking, VanteloWorkspaces } from "../bridge/VanteloBridge.ts"
import type { VanteloTranslator } from "../localisation/VanteloTranslator.ts"
import { createAgentThinkingTracker } from "../pages/shared/AgentThinkingTracker.ts"
import { EmptyState } from "../session-ui/kit/EmptyState.tsx"
import type { VanteloView } from "./navigation.ts"
import { PendingWorkspace } from "./PendingWorkspace.tsx"
import { createWorkspaceServices, workspacePages, type WorkspacePageProps } from "./workspacePages.tsx"

interface ProjectWorkspaceProps extends Pick<WorkspacePageProps, "onOpenSettings" | "onReview" | "onUnsafeChange"> {
  readonly view: VanteloView
  readonly context: VanteloProjectContext | undefined
  readonly workspaces: VanteloWorkspaces
  readonly agentThinking: VanteloAgentThinking
  readonly t: VanteloTranslator
  readonly onBack: () => void
}

/** The page of the open project. Every visit of a page starts it anew. */
export function VanteloProjectWorkspace(props: ProjectWorkspaceProps) {
  const services = untrack(() => createWorkspaceServices(props.workspaces))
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

const deckMayBeFinished: ReadonlySet<ProjectStatus> = new Set([
  "READY_FOR_REVIEW",
  "EXPORTING",
  "COMPLETED",
  "ARCHIVED",
  // Also after an export that failed, and then the deck is finished.
  "FAILED",
])

/**
 * Calibration takes the deck as it finds it for its first version: one that is still being made would stay unfinished. One
 * that went out or has such a version is finished, also while it is checked again, and when such a check has broken off.
 */
const isReadyForCalibration = ({ project, hasFinishedSlides = false }: VanteloProjectContext) =>
  project.pageCount > 0 &&
  (hasFinishedSlides || deckMayBeFinished.has(project.status) || project.latestExportId !== undefined)

function ProjectPage(props: ProjectPageProps) {
  const { project, workspace } = untrack(() => props.context)
  const thinking = createAgentThinkingTracker({
    service: untrack(() => props.agentThinking),
    projectId: project.id,
  })
  return (
    <Switch fallback={<PendingWorkspace view={workspace} t={props.t} />}>
      <Match when={workspace === "calibration" && !isReadyForCalibration(props.context)}>
        <CalibrationWithoutSlides t={props.t} />
      </Match>
      <Match when={workspacePages[workspace]}>
        {(page) => (
          <Dynamic
            component={page()}
            project={project}
            services={props.services}
            thinking={thinking}
            t={props.t}
            onOpenSettings={props.onOpenSettings}
            onReview={props.onReview}
            onUnsafeChange={props.onUnsafeChange}
          />
        )}
      </Match>
    </Switch>
  )
}

function CalibrationWithoutSlides(props: { readonly t: VanteloTranslator }) {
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
