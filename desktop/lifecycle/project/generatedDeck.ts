import type { ProjectSnapshot, WorkflowType } from "@vantelo/contracts/project"
import { QUICK_GENERATION_MAX_PAGE_COUNT, QUICK_GENERATION_MIN_PAGE_COUNT } from "@vantelo/contracts/quickGeneration"

export const MOST_BEAUTIFY_PAGES = 200

/** How many pages a complete deck of each kind has. */
const pageBounds: Partial<Record<WorkflowType, readonly [minimum: number, maximum: number]>> = {
  "generate-pptx": [8, 40],
  "beautify-pptx": [1, MOST_BEAUTIFY_PAGES],
  "quick-generate": [QUICK_GENERATION_MIN_PAGE_COUNT, QUICK_GENERATION_MAX_PAGE_COUNT],
}

export const hasGeneratedDeck = ({ workflowType }: ProjectSnapshot): boolean => workflowType in pageBounds

export const requireGeneratingWorkflow = (project: ProjectSnapshot): void => {
  if (!hasGeneratedDeck(project)) throw new Error("Project is not a supported generation workflow")
}

export const hasCompleteRoster = ({ workflowType, pageCount }: ProjectSnapshot): boolean => {
  const [minimum = 0, maximum = -1] = pageBounds[workflowType] ?? []
  return pageCount >= minimum && pageCount <= maximum
}
