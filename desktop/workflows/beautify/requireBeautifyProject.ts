import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"
import { VanteloProjectNotFoundError } from "../../lifecycle/project/ProjectErrors.ts"

export interface SeenProject {
  readonly projectId: string
  /** The project's revision as its page saw it. */
  readonly projectRevision: number
}

/** The project if it is the one that its page saw, in a status in which it can take the step. */
export const requireBeautifyProject = async (
  load: (projectId: string) => Promise<ProjectSnapshot | undefined>,
  { projectId, projectRevision }: SeenProject,
  isFitting: (project: ProjectSnapshot) => boolean,
  complaint: string,
): Promise<ProjectSnapshot> => {
  const project = await load(projectId)
  if (!project || project.deletedAt !== undefined) throw new VanteloProjectNotFoundError()
  if (project.workflowType !== "beautify-pptx" || !isFitting(project)) throw new Error(complaint)
  if (project.statusRevision !== projectRevision) throw new Error("Beautify Project revision is stale")
  return project
}

const beforeReading: ReadonlySet<ProjectStatus> = new Set(["CREATED", "IMPORTING"])

/** Whether the deck isn't read yet. Where that has failed, the same deck or another one can be tried. */
export const awaitsDeck = ({ status, failure }: Pick<ProjectSnapshot, "status" | "failure">): boolean =>
  beforeReading.has(status) || (status === "FAILED" && failure?.failedState === "ANALYZING")
