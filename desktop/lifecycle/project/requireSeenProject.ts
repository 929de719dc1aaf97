import type { ProjectSnapshot, WorkflowType } from "@vantelo/contracts/project"
import { StaleRevision } from "../../storage/StaleRevision.ts"
import { presentProject } from "./requireActiveProject.ts"

/** A project as its page saw it. */
export interface SeenProject {
  readonly projectId: string
  readonly projectRevision: number
}

/** Which projects can take a step. */
export interface ProjectDemand {
  readonly workflowType: WorkflowType
  readonly isReady: (project: ProjectSnapshot) => boolean
  /** The failure of all others. */
  readonly complaint: string
}

/** The project, if it still is as its page saw it, and can take the step. Every workflow asks here before it changes one. */
export const requireSeenProject = (
  stored: ProjectSnapshot | undefined,
  { projectRevision }: SeenProject,
  { workflowType, isReady, complaint }: ProjectDemand,
): ProjectSnapshot => {
  const project = presentProject(stored)
  if (project.statusRevision !== projectRevision) throw new StaleRevision("Project revision is stale")
  if (project.workflowType !== workflowType || !isReady(project)) throw new Error(complaint)
  return project
}
