import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { DazUrezidRuntimeAdapter } from "../../runtime/DazUrezidRuntimeAdapter.ts"

/** Tells which texts of a page lie on each other, in the words of the skill pack. */
export type OverlapCheck = (project: ProjectSnapshot, svg: string) => Promise<readonly string[]>

/** What this check can't tell, the one before the export does. */
export const createOverlapCheck =
  (runtime: Pick<DazUrezidRuntimeAdapter, "preflightPage">, onError?: (failure: unknown) => void): OverlapCheck =>
  async (project, svg) => {
    // Whoever edits a page may leave its template.
    const details = { svg, canvasFormat: project.canvasFormat, checkTemplateFidelity: undefined }
    try {
      const { issues } = await runtime.preflightPage(project, details)
      return issues.filter(({ scope }) => scope === "text-overlap").map(({ message }) => message)
    } catch (failure) {
      onError?.(failure)
      return []
    }
  }
