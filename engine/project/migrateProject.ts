/**
 * A repository whose remote changed becomes another project, and what was done in it goes along. Other clones may still
 * belong to the old one: what lies in them stays as it is.
 */
import { Effect } from "effect"
import { and, eq, isNull, notInArray, or, sql } from "../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../foundation/database/QueryBuilder.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import {
  PermissionTable,
  ProjectDirectoryTable,
  ProjectTable,
  WorkspaceTable,
} from "../foundation/database/tables/project.ts"
import { SessionTable } from "../foundation/database/tables/session.ts"
import { contains } from "../foundation/filesystem/paths.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import * as PermissionSaved from "../permission/next/PermissionSaved.ts"
import { moveSnapshots } from "./moveSnapshots.ts"
import { projectRow } from "./projectRow.ts"
import type * as ProjectV2 from "./ProjectV2.ts"

/** Whether a directory lies in a clone that isn't part of the new project. */
type IsElsewhere = (directory: string) => boolean

/** Every working tree that the project is known to have or to have had. */
const directoriesOf = Effect.fnUntraced(function* (db: QueryBuilder, id: ProjectID) {
  const project = yield* projectRow(db, id)
  const opened = yield* db.select().from(ProjectDirectoryTable).where(eq(ProjectDirectoryTable.project_id, id))
  const directories = opened.map(({ directory }) => AbsolutePath.make(directory))
  return [...new Set([...(project ? [project.worktree, ...project.sandboxes] : []), ...directories])]
})

/** Asks each clone of the old project where it belongs by now. */
const compareClones = Effect.fnUntraced(function* (
  db: QueryBuilder,
  resolve: ProjectV2.Interface["resolve"],
  opened: ProjectV2.Resolution,
  from: ProjectID,
) {
  const found = yield* Effect.forEach(yield* directoriesOf(db, from), resolve, { concurrency: 4 })
  const clones = [opened, ...found.filter(({ vcs }) => vcs)]
  const isElsewhere: IsElsewhere = (directory) => {
    // Clones may lie inside one another: the innermost counts.
    const [clone] = clones
      .filter((candidate) => contains(candidate.directory, directory))
      .toSorted((a, b) => b.directory.length - a.directory.length)
    return clone !== undefined && clone.vcs?.store !== opened.vcs?.store && clone.id !== opened.id
  }
  return isElsewhere
})

const moveSessions = Effect.fnUntraced(function* (
  db: QueryBuilder,
  from: ProjectID,
  to: ProjectID,
  isElsewhere: IsElsewhere,
) {
  const { project_id, directory, time_updated } = SessionTable
  const places = yield* db.selectDistinct({ directory }).from(SessionTable).where(eq(project_id, from))
  const others = places.map((place) => place.directory).filter(isElsewhere)
  yield* db
    .update(SessionTable)
    .set({ project_id: to, time_updated: sql`${time_updated}` })
    .where(and(eq(project_id, from), notInArray(directory, others)))
})

const moveWorkspaces = Effect.fnUntraced(function* (
  db: QueryBuilder,
  from: ProjectID,
  to: ProjectID,
  isElsewhere: IsElsewhere,
) {
  const { project_id, directory } = WorkspaceTable
  const places = yield* db.selectDistinct({ directory }).from(WorkspaceTable).where(eq(project_id, from))
  const others = places.flatMap((place) => place.directory ?? []).filter(isElsewhere)
  yield* db
    .update(WorkspaceTable)
    .set({ project_id: to })
    .where(and(eq(project_id, from), or(isNull(directory), notInArray(directory, others))))
})

const copyPermissions = Effect.fnUntraced(function* (db: QueryBuilder, from: ProjectID, to: ProjectID) {
  const permissions = yield* db.select().from(PermissionTable).where(eq(PermissionTable.project_id, from))
  for (const permission of permissions)
    yield* db.insert(PermissionTable).values({ ...permission, id: PermissionSaved.ID.create(), project_id: to })
})

const move = Effect.fnUntraced(function* (
  db: QueryBuilder,
  from: ProjectID,
  { id: to, directory }: ProjectV2.Resolution,
  isElsewhere: IsElsewhere,
) {
  const old = yield* projectRow(db, from)
  if (!old) return
  const isHere = (place: string) => !isElsewhere(place)
  const [main, ...others] = (yield* directoriesOf(db, from)).filter(isElsewhere)

  if (!(yield* projectRow(db, to))) {
    const worktree = isHere(old.worktree) ? old.worktree : directory
    const sandboxes = old.sandboxes.filter(isHere)
    yield* db.insert(ProjectTable).values({ ...old, id: to, worktree, sandboxes, time_updated: Date.now() })
    // A project that was there already has permissions of its own.
    yield* copyPermissions(db, from, to)
  }
  yield* moveSessions(db, from, to, isElsewhere)
  yield* moveWorkspaces(db, from, to, isElsewhere)

  if (main === undefined) return yield* db.delete(ProjectTable).where(eq(ProjectTable.id, from))
  const { project_id } = ProjectDirectoryTable
  yield* db
    .delete(ProjectDirectoryTable)
    .where(and(eq(project_id, from), notInArray(ProjectDirectoryTable.directory, [main, ...others])))
  yield* db
    .update(ProjectTable)
    .set({ worktree: main, sandboxes: old.sandboxes.filter((place) => place !== main && isElsewhere(place)) })
    .where(eq(ProjectTable.id, from))
})

/**
 * Nothing is left half moved, and no other engine sees it so. Snapshots go first: after a crash in between, the next one
 * to open the repository does the rest.
 */
export const migrateProject = Effect.fn("Project.migrateProjectId")(function* (
  db: QueryBuilder,
  resolve: ProjectV2.Interface["resolve"],
  opened: ProjectV2.Resolution,
) {
  const { previous = ProjectID.global, id, directory } = opened
  if (previous === id) return
  if (previous === ProjectID.global) return yield* moveSnapshots(previous, id, [directory])
  const isElsewhere = yield* compareClones(db, resolve, opened, previous)
  const worktrees = (yield* directoriesOf(db, previous)).filter((place) => !isElsewhere(place))
  yield* moveSnapshots(previous, id, [directory, ...worktrees])
  yield* db.transaction((tx) => move(tx, previous, opened, isElsewhere), { behavior: "immediate" })
}, Effect.orDie)
