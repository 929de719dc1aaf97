import { isDeepStrictEqual } from "node:util"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { canonicalProjectFolder } from "../files/paths.ts"
import type { ProductDatabase, SqlValue } from "./ProductDatabase.ts"
import { prepareProjectSnapshotAt, writeProjectSnapshotAt } from "./projectSnapshotFile.ts"
import type { ProjectStateChange } from "./ProjectStateChange.ts"
import { noteWrite } from "./recentWrites.ts"
import { appendProjectEvent } from "./SqliteProjectEventRepository.ts"
import { findProject, saveProject } from "./SqliteProjectRepository.ts"
import { StaleRevision } from "./StaleRevision.ts"
import { requireSynchronous, transaction, type OnFailure } from "./transaction.ts"

/**
 * A project's state exists twice, as its row and as `project.json` in its folder. Both are written here together, with
 * the project's events and whatever else belongs to the change, or not at all.
 */

/** What the stored row is compared by. Another value than the caller started from means that somebody was faster. */
const comparedFields = {
  status: (project) => project.status,
  status_revision: (project) => project.statusRevision,
  updated_at: (project) => project.updatedAt,
  session_id: (project) => project.sessionId ?? null,
} satisfies Record<string, (project: ProjectSnapshot) => SqlValue>

/** How the dual writes of one store differ from those of the others. */
export interface DualWriteRules {
  readonly compared: ReadonlyArray<keyof typeof comparedFields>
  /** The failure when the stored row has changed meanwhile. */
  readonly conflict: string
  /** The failure when files could not be put back, with the first failure and all later ones in it. */
  readonly undoFailed?: string
}

const state = ["status_revision", "updated_at", "session_id"] as const

export const dualWriteRules = {
  recovery: { compared: state, conflict: "Project changed during recovery" },
  confirmation: { compared: state, conflict: "Project changed during confirmation" },
  outline: { compared: state, conflict: "Project changed during outline save" },
  source: { compared: state, conflict: "Project changed during source import" },
  quality: { compared: ["status", ...state], conflict: "Quality check Project revision changed concurrently" },
  export: { compared: ["status_revision"], conflict: "Project changed during export" },
} satisfies Record<string, DualWriteRules>

/** Writes rows or moves files. For each file that it has moved it names the way back. */
export type DualWriteStep = (onFailure: OnFailure) => void

/** A change with the store's own part of it, in the order in which the steps run. */
export interface DualWrite extends ProjectStateChange {
  readonly beforeSnapshot?: DualWriteStep
  readonly afterSnapshot?: DualWriteStep
  readonly afterProject?: DualWriteStep
  readonly afterEvents?: DualWriteStep
}

export const dualWrite = async (database: ProductDatabase, rules: DualWriteRules, write: DualWrite): Promise<void> =>
  dualWriteAt(await canonicalProjectFolder(write.project.projectPath), database, rules, write)

/** The same at once, for stores that know the folder and build on what they have just read in it. */
export const dualWriteAt = (
  folder: string,
  database: ProductDatabase,
  rules: DualWriteRules,
  write: DualWrite,
): void => {
  using temporary = new DisposableStack()
  const save = (onFailure: OnFailure) => {
    const run = (step: DualWriteStep | undefined) => requireSynchronous(step?.(onFailure))
    requireUnchanged(database, rules, write.previousProject)
    const stored = findProject(database, write.project.id) ?? write.previousProject
    const project = withChanges(stored, write.previousProject, write.project)
    run(write.beforeSnapshot)
    noteWrite(database, project.id)
    // The way back is written first: the failure may be a full disk.
    const previous = temporary.use(prepareProjectSnapshotAt(folder, stored))
    writeProjectSnapshotAt(folder, project)
    onFailure(previous.putInPlace)
    run(write.afterSnapshot)
    saveProject(database, project)
    run(write.afterProject)
    for (const event of write.events) appendProjectEvent(database, event)
    run(write.afterEvents)
  }
  transaction(database, save, rules.undoFailed)
}

/**
 * The stored record with what the caller has changed. Fields that the rules don't compare may have changed meanwhile: an
 * export takes minutes, and a session may be bound before it ends.
 */
const withChanges = (stored: ProjectSnapshot, previous: ProjectSnapshot, next: ProjectSnapshot): ProjectSnapshot => {
  const fields = new Set([...Object.keys(previous), ...Object.keys(next)]) as Set<keyof ProjectSnapshot>
  const changed = [...fields].filter((field) => !isDeepStrictEqual(previous[field], next[field]))
  return { ...stored, ...Object.fromEntries(changed.map((field) => [field, next[field]])) }
}

/** For transactions that change rows of a project without changing its state. */
export const requireUnchanged = (
  database: ProductDatabase,
  { compared, conflict }: DualWriteRules,
  previousProject: ProjectSnapshot,
): void => {
  const stored = database
    .prepare("SELECT status, status_revision, updated_at, session_id FROM projects WHERE id = ?")
    .get(previousProject.id)
  if (!stored || compared.some((column) => stored[column] !== comparedFields[column](previousProject))) {
    throw new StaleRevision(conflict)
  }
}
