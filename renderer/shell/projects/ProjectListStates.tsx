import { For, Show } from "solid-js"
import type { VanteloTranslator } from "../../localisation/VanteloTranslator.ts"
import { EmptyState } from "../../session-ui/kit/EmptyState.tsx"
import { CoverSkeletons } from "./CoverSkeletons.tsx"
import type { ProjectScope } from "./projectList.ts"

interface StateProps {
  readonly scope: ProjectScope
  readonly t: VanteloTranslator
}

/** Covers without content, where the projects will stand. */
export function ProjectSkeletons(props: StateProps) {
  return (
    <div class="project-skeletons" role="status" aria-label={props.t("shell.projects.loading")}>
      <i class="skeleton" />
      <div class="projects__grid" data-scope={props.scope}>
        <CoverSkeletons count={4} />
      </div>
    </div>
  )
}

/** No projects yet: the message stands where the first one will, beside the places of the next ones. */
export function NoProjects(props: StateProps & { readonly onAll: () => void; readonly onCreate: () => void }) {
  return (
    <div class="projects__grid projects__places" data-scope="recent">
      <Show
        when={props.scope === "recent"}
        fallback={
          <EmptyState
            opening
            icon="folder"
            title={props.t("shell.home.emptyTitle")}
            description={props.t("shell.home.emptyDescription")}
            action={props.t("shell.projects.create")}
            onAction={props.onCreate}
          />
        }
      >
        <EmptyState
          opening
          icon="folder"
          title={props.t("shell.projects.recentEmptyTitle")}
          description={props.t("shell.projects.recentEmptyDescription")}
          action={props.t("shell.projects.viewAll")}
          onAction={props.onAll}
        />
      </Show>
      <For each={[1, 2, 3, 4]}>{() => <i class="project-skeleton__cover" />}</For>
    </div>
  )
}
