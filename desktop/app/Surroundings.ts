import type { MovableSessions } from "../lifecycle/agent/createAgentSessionPort.ts"
import type { ProjectWork } from "../lifecycle/workflow/ProjectWork.ts"
import type { SqliteWorkflowPersistence } from "../lifecycle/workflow/SqliteWorkflowPersistence.ts"
import type { PresentationRuntime } from "../runtime/installation/PresentationRuntime.ts"
import type { LocalProjectFileStore } from "../storage/LocalProjectFileStore.ts"
import type { LocalProjectRecoveryPersistence } from "../storage/LocalProjectRecoveryPersistence.ts"

/** What the workflows have in common. */
export interface Surroundings {
  readonly userData: string
  /** Missing where slides can't be checked and exported. */
  readonly runtime: PresentationRuntime | undefined
  readonly files: LocalProjectFileStore
  readonly recovery: LocalProjectRecoveryPersistence
  readonly sessions: MovableSessions
  readonly work: ProjectWork
  readonly workflows: SqliteWorkflowPersistence
  /** Names this instance of the application, as the workflow worker does. */
  readonly owner: string
  /** How many tokens the model can read at once, where that is known. */
  readonly modelRoom: () => number | undefined
}
