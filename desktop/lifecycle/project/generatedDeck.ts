import type { ProjectSnapshot, WorkflowType } from "@vantelo/contracts/project"
import { QUICK_GENERATION_MAX_PAGE_COUNT, QUICK_GENERATION_MIN_PAGE_COUNT } from "@vantelo/contracts/quickGeneration"

/** How many pages a complete deck of each kind has. */
const pageBounds: Partial<Record<WorkflowType, readonly [minimum: number, maximum: number]>> = {
  "generate-pptx": [8, 40],
  "beautify-pptx": [1, 200],
  "quick-generate": [QUICK_GENERATION_MIN_PAGE_COUNT, QUICK_GENERATION_MAX_PAGE_COUNT],
}

export const requireGeneratingWorkflow = ({ workflowType }: ProjectSnapshot): void => {
  if (!pageBounds[workflowType]) throw new Error("Project is not a supported generation workflow")
}

export const hasCompleteRoster = ({ workflowType, pageCount }: ProjectSnapshot): boolean => {
  const [minimum = 0, maximum = -1] = pageBounds[workflowType] ?? []
  return pageCount >= minimum && pageCount <= maximum
}
