import type { ProjectEvent, ProjectSnapshot } from "@vantelo/contracts/project"
import { dualWrite, dualWriteRules } from "./dualWrite.ts"
import { loadProject } from "./loadProject.ts"
import { canonicalProjectFolder } from "../files/paths.ts"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { isEventOf, isSameProject } from "./projectIdentity.ts"
import { parseStateChange, type ProjectStateChange } from "./ProjectStateChange.ts"
import { requireRelations, type Relations } from "./requireRelations.ts"

export interface ProjectTransition {
  readonly previousProject: ProjectSnapshot
  readonly project: ProjectSnapshot
  readonly event: ProjectEvent
}

/** Moves a native-fill or beautify project from one status to the next. */
export class LocalNativeFillProjectPersistence {
  readonly #database: ProductDatabase

  constructor(database: ProductDatabase) {
    this.#database = database
  }

  async loadProject(projectId: string): Promise<ProjectSnapshot | undefined> {
    return loadProject(this.#database, projectId)
  }

  async saveTransition({ previousProject, project, event }: ProjectTransition): Promise<void> {
    const change = parseStateChange({ previousProject, project, events: [event] })
    requireRelations(relations, change)
    const folder = await canonicalProjectFolder(change.project.projectPath)
    dualWrite(this.#database, dualWriteRules.nativeFill, { folder, ...change })
  }
}

const relations: Relations<ProjectStateChange> = [
  [
    "Native fill transition changed Project identity",
    ({ previousProject, project }) =>
      isSameProject(previousProject, project) && project.statusRevision === previousProject.statusRevision + 1,
  ],
  [
    // The session may change on the way, so the event's own doesn't matter.
    "Native fill transition Event is inconsistent",
    ({ project, events }) =>
      events.every(isEventOf(project)) &&
      events.every(({ stage, eventType }) => stage === project.status && eventType === "project.status.changed"),
  ],
]
