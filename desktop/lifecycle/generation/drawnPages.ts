import type { LocalGeneratedPages } from "../../storage/pages/LocalGeneratedPages.ts"
import type { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"
import { progressOf } from "./generationViews.ts"

export interface DrawnPageRecords {
  readonly pages: Pick<LocalGeneratedPages, "pageNumbers">
  readonly workflows: Pick<SqliteWorkflowPersistence, "loadLatestRun">
}

/** The numbers of the pages that a project has of its present brief. Those of an earlier one are drawn anew. */
export const drawnPages = async (
  { pages, workflows }: DrawnPageRecords,
  projectId: string,
): Promise<readonly number[]> => {
  const latest = await workflows.loadLatestRun(projectId, ["quick-generation"])
  return pages.pageNumbers(projectId, latest && progressOf(latest).drawnSince)
}
