import { createEffect, createMemo, Show, type Accessor } from "solid-js"
import type { JSX } from "@solidjs/web"
import { EmptyState } from "../../session-ui/kit/EmptyState.tsx"
import { flag } from "../../session-ui/kit/flag.ts"
import type { Loader } from "./createLoader.ts"
import { WorkflowStageRail } from "./WorkflowStageRail.tsx"

interface StagedPageProps<Project, Stage extends string> {
  readonly snapshot: Loader<Project>
  readonly stages: readonly Stage[]
  readonly stageIndex: number
  readonly railLabel: string
  readonly stageLabel: (stage: Stage) => string
  readonly busy: boolean
  readonly header: JSX.Element
  /** What went wrong. */
  readonly notices: JSX.Element
  /** Stands in the place of the project until it has loaded. */
  readonly notLoaded: JSX.Element
  readonly children: (project: Accessor<Project>) => JSX.Element
}

/** A project whose deck is made in stages: above, how far it is; below, what its user does there. */
export function StagedPage<Project, Stage extends string>(props: StagedPageProps<Project, Stage>) {
  let page!: HTMLElement
  // People click at the end of a long page, and the next stage begins at its top.
  const reached = createMemo(() => props.stageIndex)
  createEffect(reached, () => void page.scrollIntoView({ block: "start" }), { defer: true })
  const stateOf = (index: number) => {
    if (index === props.stageIndex) return "current"
    return index < props.stageIndex ? "completed" : "upcoming"
  }
  return (
    <div
      ref={(element) => {
        page = element
      }}
      class="page flow"
      data-view={props.stageIndex === 0 ? "start" : "work"}
      data-stage={props.stages[props.stageIndex]}
      aria-busy={flag(props.busy)}
    >
      <div class="flow__top">
        {props.header}
        <Show when={props.snapshot.value()}>
          <WorkflowStageRail
            label={props.railLabel}
            stages={props.stages.map((stage, index) => ({ label: props.stageLabel(stage), state: stateOf(index) }))}
          />
        </Show>
      </div>
      {props.notices}
      <Show when={props.snapshot.value()} fallback={props.notLoaded}>
        {(project) => props.children(project)}
      </Show>
    </div>
  )
}

interface NotLoadedProps {
  readonly snapshot: Pick<Loader<unknown>, "failed" | "refresh">
  readonly title: string
  readonly description: string
  readonly retry: string
  /** Shown while it loads. */
  readonly children: JSX.Element
}

/** In the place of a project: that it is on its way, or can't be opened. */
export function NotLoaded(props: NotLoadedProps) {
  return (
    <Show when={props.snapshot.failed()} fallback={props.children}>
      <EmptyState
        error
        icon="warning"
        title={props.title}
        description={props.description}
        action={props.retry}
        onAction={() => void props.snapshot.refresh()}
      />
    </Show>
  )
}
