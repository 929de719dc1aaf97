import type { VanteloProjectSummary } from "@vantelo/contracts/projectChannels"
import { flag, marked } from "../../session-ui/kit/flag.ts"
import { Icon } from "../../session-ui/kit/Icon.tsx"
import { ProjectMenu, type ProjectMenuProps } from "./ProjectMenu.tsx"
import {
  formatProjectUpdatedAt,
  isProjectRunning,
  resolveVanteloProjectPresentation,
  WORKFLOW_ICONS,
} from "./projectPresentation.ts"

interface ProjectCardProps extends ProjectMenuProps {
  readonly project: VanteloProjectSummary
  readonly locale: string
  readonly opening: boolean
  readonly onOpen: () => void
}

/** A project as its cover slide: outlined before there are slides, tinted while somebody works on it. */
export function VanteloProjectCard(props: ProjectCardProps) {
  const look = () => {
    const { workflowType, status, isAtWork } = props.project
    return resolveVanteloProjectPresentation(workflowType, status, isAtWork)
  }
  const running = () => isProjectRunning(props.project.status, props.project.isAtWork)
  const pageUnit = () =>
    props.t(props.project.pageCount === 1 ? "shell.projects.pageUnit.one" : "shell.projects.pageUnit.other")
  return (
    <li class="project" data-blank={marked(props.project.pageCount === 0)} data-running={marked(running())}>
      <button
        type="button"
        class="project__open"
        disabled={props.busy}
        aria-busy={flag(props.opening)}
        onClick={() => props.onOpen()}
      >
        <span class="project__cover">
          <Icon name={WORKFLOW_ICONS[props.project.workflowType]} />
          <strong class="project__name" title={props.project.name}>
            {props.project.name}
          </strong>
          <span class="project__workflow">{props.t(look().workflowKey)}</span>
        </span>
        <span class="project__facts">
          <span>{`${props.project.pageCount} ${pageUnit()}`}</span>
          <span>{formatProjectUpdatedAt(props.project.updatedAt, props.locale)}</span>
        </span>
        <span class="project__state">
          <span class="mark" data-tone={look().tone} data-live={marked(running())}>
            {props.t(look().statusKey)}
          </span>
          <span class="project__next">
            {props.t(props.opening ? "shell.projects.opening" : look().actionKey)}
            <Icon name="arrow-right" size="small" />
          </span>
        </span>
      </button>
      <ProjectMenu {...props} />
    </li>
  )
}
