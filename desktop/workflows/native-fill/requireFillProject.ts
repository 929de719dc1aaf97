import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"
import { StaleRevision } from "../PlanFailures.ts"

export interface ProjectLoader {
  readonly loadProject: (projectId: string) => Promise<ProjectSnapshot | undefined>
}

/** Of a command: the project as the page saw it. */
export interface ExpectedProject {
  readonly projectRevision?: number
  readonly status?: ProjectStatus
}

export const requireFillProject = async (
  projects: ProjectLoader,
  projectId: string,
  { projectRevision, status }: ExpectedProject = {},
): Promise<ProjectSnapshot> => {
  const project = await projects.loadProject(projectId)
  if (!project || project.deletedAt !== undefined) throw new Error(`Project ${projectId} was not found`)
  if (project.workflowType !== "fill-native-pptx") throw new Error("Native fill requires its own Project workflow")
  if (projectRevision !== undefined && projectRevision !== project.statusRevision) {
    throw new StaleRevision("Native fill Project revision is stale")
  }
  if (status !== undefined && status !== project.status) throw new Error(`Native fill Project must be ${status}`)
  return project
}
