import { Effect } from "effect"
import { and, eq, sql } from "../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../foundation/database/QueryBuilder.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import { ProjectTable } from "../foundation/database/tables/project.ts"
import { SessionTable } from "../foundation/database/tables/session.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import { projectRow } from "./projectRow.ts"
import type * as ProjectV2 from "./ProjectV2.ts"

export interface Opening {
  readonly id: ProjectID
  /** The working tree that was opened, "/" outside any repository. */
  readonly worktree: AbsolutePath
  readonly vcs: ProjectV2.Vcs | undefined
  /** Working trees that are gone. */
  readonly missing: ReadonlySet<string>
}

/** Sessions that were held in the directory before it became a repository. */
const adoptSessions = (db: QueryBuilder, { id, worktree }: Opening) =>
  db
    .update(SessionTable)
    .set({ project_id: id, time_updated: sql`${SessionTable.time_updated}` })
    .where(and(eq(SessionTable.project_id, ProjectID.global), eq(SessionTable.directory, worktree)))

/**
 * Notes that a working tree of the project was opened, and writes only what that changes: somebody may be renaming the
 * project right now. Directories without a project of their own share one, which is where the last of them was.
 */
export const recordOpening = Effect.fnUntraced(function* (db: QueryBuilder, opening: Opening) {
  const { id, worktree, vcs = null, missing } = opening
  const isGlobal = id === ProjectID.global
  const known = yield* projectRow(db, id)
  const main = isGlobal || !known ? worktree : known.worktree
  const others = (known?.sandboxes ?? []).filter((sandbox) => !missing.has(sandbox))
  const isNew = !isGlobal && worktree !== main && !others.includes(worktree)
  const sandboxes = isNew ? [...others, worktree] : others
  const now = Date.now()
  const changes = { worktree: main, vcs, sandboxes, time_updated: now }
  const [row] = yield* db
    .insert(ProjectTable)
    .values({ id, time_created: now, ...changes })
    .onConflictDoUpdate({ target: ProjectTable.id, set: changes })
    .returning()
  if (!isGlobal) yield* adoptSessions(db, opening)
  return row!
})
