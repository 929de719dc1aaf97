import type { ProjectStatus, WorkflowType } from "@vantelo/contracts/project"
import type { TranslationKey } from "../../localisation/VanteloTranslator.ts"
import type { IconName } from "../../session-ui/kit/Icon.tsx"

export type ProjectTone = "waiting" | "active" | "success" | "danger" | "muted"

/** How a project stands, and what comes next. */
export interface ProjectPresentation {
  readonly workflowKey: TranslationKey
  readonly statusKey: TranslationKey
  readonly actionKey: TranslationKey
  readonly tone: ProjectTone
}

const WORKFLOW_KEYS: Readonly<Record<WorkflowType, TranslationKey>> = {
  "quick-generate": "shell.workspace.quick.title",
  "generate-pptx": "shell.workspace.standard.title",
  "fill-native-pptx": "shell.workspace.nativeFill.title",
  "beautify-pptx": "shell.workspace.beautify.title",
  "create-template": "shell.nav.templates",
}

export const WORKFLOW_ICONS: Readonly<Record<WorkflowType, IconName>> = {
  "quick-generate": "quick",
  "generate-pptx": "standard",
  "fill-native-pptx": "fill",
  "beautify-pptx": "beautify",
  "create-template": "template",
}

type State = readonly [status: TranslationKey, action: TranslationKey, tone: ProjectTone]

const waiting: State = ["shell.projects.status.waiting", "shell.projects.action.continue", "waiting"]
const active: State = ["shell.projects.status.active", "shell.projects.action.progress", "active"]

const states: Readonly<Record<ProjectStatus, State>> = {
  CREATED: ["shell.projects.status.preparing", "shell.projects.action.progress", "active"],
  WAITING_STRATEGY_CONFIRMATION: waiting,
  WAITING_TEMPLATE_CONFIRMATION: waiting,
  WAITING_SOLUTION_CONFIRMATION: waiting,
  WAITING_MANUAL_RESOURCE: waiting,
  WAITING_FILL_PLAN_CONFIRMATION: waiting,
  IMPORTING: active,
  ANALYZING: active,
  ANALYZING_TEMPLATE: active,
  MAPPING_CONTENT: active,
  APPLYING_FILL_PLAN: active,
  PREPARING_RESOURCES: active,
  GENERATING: active,
  QUALITY_CHECKING: active,
  EXPORTING: active,
  READY_FOR_REVIEW: ["shell.projects.status.review", "shell.projects.action.review", "success"],
  COMPLETED: ["shell.projects.status.completed", "shell.projects.action.open", "success"],
  FAILED: ["shell.projects.status.failed", "shell.projects.action.problem", "danger"],
  PAUSED: ["shell.projects.status.paused", "shell.projects.action.view", "muted"],
  CANCELLED: ["shell.projects.status.cancelled", "shell.projects.action.view", "muted"],
  ARCHIVED: ["shell.projects.status.archived", "shell.projects.action.view", "muted"],
}

/** Work that was interrupted waits for its user, whatever the status tells, and an answer that is worked on doesn't. */
const stateOf = (status: ProjectStatus, isAtWork = states[status] === active): State => {
  const state = states[status]
  if (state !== active && state !== waiting) return state
  return isAtWork ? active : waiting
}

export const resolveVanteloProjectPresentation = (
  workflowType: WorkflowType,
  status: ProjectStatus,
  isAtWork?: boolean,
): ProjectPresentation => {
  const [statusKey, actionKey, tone] = stateOf(status, isAtWork)
  return { workflowKey: WORKFLOW_KEYS[workflowType], statusKey, actionKey, tone }
}

/** Whether somebody is at work on the project right now. */
export const isProjectRunning = (status: ProjectStatus, isAtWork?: boolean): boolean =>
  stateOf(status, isAtWork) === active

export { formatMoment as formatProjectUpdatedAt } from "../../pages/shared/times.ts"
