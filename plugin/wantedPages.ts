import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { progressOf } from "@vantelo/desktop/lifecycle/generation/generationViews"
import type { PluginServices } from "./PluginServices.ts"

/** How many pages the finished deck is to have, if somebody has said so. */
export const wantedPages = async (
  { workflows }: PluginServices,
  { id, workflowType, pageCount }: ProjectSnapshot,
): Promise<number | undefined> => {
  if (workflowType !== "quick-generate") return pageCount
  // The project's own number is that of an earlier deck until the first page is saved.
  const run = await workflows.loadActiveRun(id)
  return run && progressOf(run).totalPages
}
