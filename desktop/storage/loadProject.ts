import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { requireProjectId } from "./projectIdentity.ts"
import { findProject } from "./SqliteProjectRepository.ts"

/** The stored project, or none. A blank id is a mistake of the caller and fails. */
export const loadProject = (database: ProductDatabase, projectId: string): ProjectSnapshot | undefined => {
  requireProjectId(projectId)
  return findProject(database, projectId)
}
