import { createMemo, createSignal, For, Match, Show, Switch } from "solid-js"
import { pageLocale } from "../../pages/shared/times.ts"
import { EmptyState } from "../../session-ui/kit/EmptyState.tsx"
import { Notice } from "../../session-ui/kit/Notice.tsx"
import { createOpenMenu } from "./createOpenMenu.ts"
import { createProjectList, type ProjectList } from "./createProjectList.ts"
import { DeleteProjectDialog } from "./DeleteProjectDialog.tsx"
import type { ProjectCenterProps } from "./ProjectCenter.tsx"
import { filterAndSortVanteloProjects, type ProjectSortOrder } from "./projectList.ts"
import { ProjectListControls } from "./ProjectListControls.tsx"
import { NoProjects, ProjectSkeletons } from "./ProjectListStates.tsx"
import { VanteloProjectCard } from "./VanteloProjectCard.tsx"

interface ProjectListProps extends ProjectCenterProps {
  readonly locale?: string
}

/** The list with its controls, its states and its question before something is deleted. */
export function VanteloProjectList(props: ProjectListProps) {
  const list = createProjectList(props)
  const [query, setQuery] = createSignal("")
  const [sort, setSort] = createSignal<ProjectSortOrder>("updated-desc")
  const kind = () => list.state().kind
  return (
    <section class="projects" aria-label={props.t("shell.projects.browserLabel")}>
      <ProjectListControls
        t={props.t}
        scope={list.scope()}
        query={query()}
        sort={sort()}
        onScope={list.setScope}
        onQuery={setQuery}
        onSort={setSort}
      />
      <Switch>
        <Match when={kind() === "loading"}>
          <ProjectSkeletons scope={list.scope()} t={props.t} />
        </Match>
        <Match when={kind() === "error"}>
          <EmptyState
            error
            icon="warning"
            title={props.t("shell.projects.error")}
            description={props.t("shell.projects.errorDescription")}
            action={props.t("shell.projects.retry")}
            onAction={() => void list.reload()}
          />
        </Match>
        <Match when={kind() === "empty"}>
          <NoProjects
            scope={list.isFirst() ? "all" : list.scope()}
            t={props.t}
            onAll={() => list.setScope("all")}
            onCreate={() => props.onCreate()}
          />
        </Match>
        <Match when={kind() === "ready"}>
          <ProjectCards {...props} list={list} query={query()} sort={sort()} onClear={() => setQuery("")} />
        </Match>
      </Switch>
      <ProjectListNews list={list} t={props.t} />
      <Show when={list.deleting()}>
        {(project) => (
          <DeleteProjectDialog
            t={props.t}
            project={project()}
            deleting={list.running() === "delete"}
            error={list.error() === "delete"}
            onCancel={() => list.setDeleting(undefined)}
            onConfirm={() => void list.confirmDelete(project().id)}
          />
        )}
      </Show>
    </section>
  )
}

interface ProjectCardsProps extends ProjectListProps {
  readonly list: ProjectList
  readonly query: string
  readonly sort: ProjectSortOrder
  readonly onClear: () => void
}

function ProjectCards(props: ProjectCardsProps) {
  const menu = createOpenMenu()
  const visible = createMemo(() => {
    const state = props.list.state()
    return state.kind === "ready" ? filterAndSortVanteloProjects(state.projects, props.query, props.sort) : []
  })
  const unit = () => props.t(visible().length === 1 ? "shell.projects.countUnit.one" : "shell.projects.countUnit.other")
  return (
    <>
      <p class="projects__count">
        <span>{`${visible().length} ${unit()}`}</span>
        <Show when={props.list.scope() === "recent"}>
          <span>{props.t("shell.projects.recentDescription")}</span>
        </Show>
      </p>
      <Show
        when={visible().length > 0}
        fallback={
          <EmptyState
            icon="folder"
            title={props.t("shell.projects.noResults")}
            description={props.t("shell.projects.noResultsDescription")}
            action={props.t("shell.projects.clearSearch")}
            onAction={() => props.onClear()}
          />
        }
      >
        <ul class="projects__grid" data-scope={props.list.scope()}>
          <For each={visible()} keyed={({ id }) => id}>
            {(project) => (
              <VanteloProjectCard
                project={project()}
                scope={props.list.scope()}
                locale={props.locale ?? pageLocale()}
                t={props.t}
                busy={props.list.running() !== undefined}
                opening={props.list.isUnderWay("open", project().id)}
                removing={props.list.isUnderWay("remove", project().id)}
                menuOpen={menu.isOpen(project().id)}
                onOpen={() => void props.list.open(project().id)}
                onToggleMenu={() => menu.toggle(project().id)}
                onRemove={() => {
                  menu.close()
                  void props.list.remove(project().id)
                }}
                onDelete={() => {
                  menu.close()
                  props.list.setDeleting(project())
                }}
              />
            )}
          </For>
        </ul>
      </Show>
    </>
  )
}

/** How the last action ended. While the dialog is open, it tells itself why a project is still there. */
function ProjectListNews(props: { readonly list: ProjectList; readonly t: ProjectListProps["t"] }) {
  return (
    <>
      <Show when={props.list.feedback()}>
        {(done) => (
          <Notice floating tone="success">
            {props.t(`shell.projects.${done()}`)}
          </Notice>
        )}
      </Show>
      <Show when={!props.list.deleting() && props.list.error()}>
        {(action) => (
          <Notice floating tone="danger">
            {props.t(`shell.projects.${action()}Error`)}
          </Notice>
        )}
      </Show>
    </>
  )
}
