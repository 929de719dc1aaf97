import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QualityCheckIssue } from "@vantelo/contracts/quality"
import type { DazUrezidRuntimeAdapter } from "../../runtime/DazUrezidRuntimeAdapter.ts"

/** What the check of the skill pack says of one page. */
export type PageCheck = (project: ProjectSnapshot, svg: string) => Promise<readonly QualityCheckIssue[]>

export const createPageCheck =
  (runtime: Pick<DazUrezidRuntimeAdapter, "preflightPage">): PageCheck =>
  async (project, svg) => {
    // Whoever edits a page may leave its template.
    const details = { svg, canvasFormat: project.canvasFormat, checkTemplateFidelity: undefined }
    return (await runtime.preflightPage(project, details)).issues
  }

/** The check's words for each two texts that lie on each other. */
export const textsOnEachOther = async (
  check: PageCheck | undefined,
  project: ProjectSnapshot,
  svg: string,
): Promise<readonly string[]> => {
  const issues = (await check?.(project, svg)) ?? []
  return issues.filter(({ scope }) => scope === "text-overlap").map(({ message }) => message)
}
