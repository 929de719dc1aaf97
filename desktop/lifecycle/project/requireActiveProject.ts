import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { VanteloProjectNotFoundError } from "./ProjectErrors.ts"

export interface ProjectFinder {
  readonly findById: (projectId: string) => Promise<ProjectSnapshot | undefined>
}

/** Deleted projects count as missing. */
export const presentProject = (project: ProjectSnapshot | undefined): ProjectSnapshot => {
  if (!project || project.deletedAt !== undefined) throw new VanteloProjectNotFoundError()
  return project
}

export const requireActiveProject = async (projects: ProjectFinder, projectId: string): Promise<ProjectSnapshot> =>
  presentProject(await projects.findById(projectId))
