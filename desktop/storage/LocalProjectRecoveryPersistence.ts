import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { validateCheckpoint } from "./checkpoint.ts"
import { dualWrite, dualWriteRules } from "./dualWrite.ts"
import { loadProject } from "./loadProject.ts"
import { DatabaseStore } from "./DatabaseStore.ts"
import { isEventOf, isSameProject } from "./projectIdentity.ts"
import { hasOwnEvents, parseStateChange, type ProjectStateChange } from "./ProjectStateChange.ts"
import { requireRelations, type Relations } from "./requireRelations.ts"

/** Saves a project's next state, and checks before a workflow resumes that nothing of the last one is missing. */
export class LocalProjectRecoveryPersistence extends DatabaseStore {
  async load(projectId: string): Promise<ProjectSnapshot | undefined> {
    return loadProject(this.database, projectId)
  }

  async validateCheckpoint(project: ProjectSnapshot): Promise<void> {
    await validateCheckpoint(this.database, project)
  }

  async saveState(input: ProjectStateChange): Promise<void> {
    const change = parseStateChange(input)
    requireRelations(relations, change)
    await dualWrite(this.database, dualWriteRules.recovery, change)
  }
}

const relations: Relations<ProjectStateChange> = [
  ["Recovery changed the Project identity", ({ previousProject, project }) => isSameProject(previousProject, project)],
  [
    "Recovery events belong to another Project",
    ({ project, events }) => events.length > 0 && events.every(isEventOf(project)),
  ],
  ["Recovery events do not use the active Session", (change) => hasOwnEvents(change, 1)],
]
