import {
  QUICK_GENERATION_MAX_PAGE_COUNT as MAX,
  QUICK_GENERATION_MIN_PAGE_COUNT as MIN,
  type QuickGenerationWorkspace,
} from "@vantelo/contracts/quickGeneration"
import type { WorkflowSnapshot } from "@vantelo/contracts/workflowRun"
import type { SettingsSection } from "../shared/SettingsRecoveryState.tsx"

export const BRIEF_LIMIT = 4000

/** Runs that broke off or wait explain themselves in a panel, which takes the place of the start button. */
const explained: ReadonlySet<WorkflowSnapshot["status"]> = new Set([
  "WAITING_MODEL",
  "RETRY_WAIT",
  "RETRYABLE_FAILED",
  "BLOCKED",
  "FAILED_FATAL",
])

export const shownWorkflow = ({ workflow }: QuickGenerationWorkspace): WorkflowSnapshot | undefined =>
  workflow && explained.has(workflow.status) ? workflow : undefined

/**
 * Where people can mend what keeps the agent from starting, or would let the first deck fail. A run that there was already
 * tells itself what it lacks.
 */
export const quickGenerationSettingsTarget = (
  { capabilities: { start }, workflow }: QuickGenerationWorkspace,
  needsModel: boolean,
): SettingsSection | undefined => {
  if (start.available) return needsModel && !workflow ? "model" : undefined
  return start.reason === "AGENT_TOOLS_UNAVAILABLE" ? "runtime" : undefined
}

export const persistedQuickGenerationPageCount = ({
  pageCount,
  workflow,
}: QuickGenerationWorkspace): number | undefined => pageCount || workflow?.progress.totalPages || undefined

export const isValidPageCount = (count: number): boolean => Number.isInteger(count) && count >= MIN && count <= MAX

export const validateQuickGenerateInput = (brief: string, pageCount: number): boolean =>
  brief.trim() !== "" && brief.trim().length <= BRIEF_LIMIT && isValidPageCount(pageCount)

/** How many slides the text in the field stands for, within what a deck can have. */
export const clampPageCount = (count: number): number => Math.min(MAX, Math.max(MIN, Math.trunc(count) || 0))
