/**
 * The engine's projects: which one a directory belongs to, and what is known of it. Clones of one repository are one
 * project, whose working trees besides the first are its sandboxes.
 */
import { Context, Effect, Layer, Schema } from "effect"
import { resolve } from "node:path"
import * as Database from "../foundation/database/Database.ts"
import { eq } from "../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../foundation/database/QueryBuilder.ts"
import { AbsolutePath } from "../foundation/database/storedPath.ts"
import { ProjectTable } from "../foundation/database/tables/project.ts"
import { Flag } from "../foundation/environment/Flag.ts"
import * as Global from "../foundation/environment/Global.ts"
import * as RuntimeFlags from "../foundation/environment/RuntimeFlags.ts"
import { errorMessage } from "../foundation/error/errorFormat.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import { GlobalBus } from "../foundation/event/GlobalBus.ts"
import * as FSUtil from "../foundation/filesystem/FSUtil.ts"
import { ProjectID } from "../foundation/identifier/ProjectID.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import * as AppProcess from "../foundation/process/AppProcess.ts"
import * as LayerNode from "../foundation/service/LayerNode.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import { findIcon } from "./findIcon.ts"
import { initRepository } from "./initRepository.ts"
import { migrateProject } from "./migrateProject.ts"
import * as ProjectDirectories from "./ProjectDirectories.ts"
import { projectRow } from "./projectRow.ts"
import { recordOpening } from "./recordOpening.ts"
import { Updated } from "./ProjectEvent.ts"
import { fromRow, type Info, NotFoundError, type Row, type UpdateInput } from "./ProjectInfo.ts"
import * as ProjectV2 from "./ProjectV2.ts"

export * as Event from "./ProjectEvent.ts"
export * from "./ProjectInfo.ts"
export { ID, Vcs } from "./ProjectV2.ts"

/**
 * Without a former identifier nothing has to follow the project: it is the same as before, or the
 * shared one. A repository that had no identifier noted gets "global" as its former one.
 */
export interface Opened {
  readonly project: Info
  /** The working tree that holds the directory, "/" outside any repository. */
  readonly sandbox: string
  /** The project's identifier until now, when it has just got another one. */
  readonly formerID?: ProjectID | undefined
}

/** An unknown project is a defect, except where a client names it. */
export interface Interface {
  /** Creates the project with the first of its directories. */
  readonly fromDirectory: (directory: string) => Effect.Effect<Opened>
  /** Gives a project without an icon the one that lies in its files. */
  readonly discover: (project: Info) => Effect.Effect<void>
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
  readonly get: (id: ProjectID) => Effect.Effect<Info | undefined>
  /**
   * Fields that are left out keep their values. This is the one method where an unknown project is
   * a typed failure.
   */
  readonly update: (input: UpdateInput) => Effect.Effect<Info, NotFoundError>
  /** Makes the directory a repository, unless it lies in one. */
  readonly initGit: (input: { readonly directory: string; readonly project: Info }) => Effect.Effect<Info>
  /**
   * An unknown project is no error here: the update then matches no row. Calling it again moves
   * the time forward, and nothing is announced.
   */
  readonly setInitialized: (id: ProjectID) => Effect.Effect<void>
  /** Begins to notice when the current directory is initialized. */
  readonly init: () => Effect.Effect<void>
  /** Those that exist. */
  readonly sandboxes: (id: ProjectID) => Effect.Effect<ReadonlyArray<string>>
  /**
   * A relative path is resolved against the working directory of the process. The folder isn't
   * checked, so one that doesn't exist is noted but not listed by `sandboxes`.
   */
  readonly addSandbox: (id: ProjectID, directory: string) => Effect.Effect<void>
  readonly removeSandbox: (id: ProjectID, directory: string) => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Project") {}

/** Tells the whole process of the project as it is now. */
const announced = (row: Row) =>
  Effect.sync(() => {
    // Call this only with a row whose transaction is over, as the callers here do. Inside one, a
    // rollback would leave listeners with a state that was never stored.
    const project = fromRow(row)
    const payload = { type: Updated.type, properties: project }
    GlobalBus.emit("event", { directory: "global", project: project.id, payload })
    return project
  })

/**
 * Undefined passes. Any other value that isn't a known kind is a defect, and the layer then fails
 * to build.
 */
const decodeVcs = (value: unknown) => Effect.orDie(Schema.decodeUnknownEffect(Schema.UndefinedOr(ProjectV2.Vcs))(value))

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    const files = yield* FSUtil.Service
    const processes = yield* AppProcess.Service
    const identity = yield* ProjectV2.Service
    const directories = yield* ProjectDirectories.Service
    const events = yield* EventV2Bridge.Service
    const { experimentalIconDiscovery } = yield* RuntimeFlags.Service
    // The scope of the layer, not of a call: the icon search forked into it outlives the opening
    // that began it and is interrupted when the layer closes.
    const scope = yield* Effect.scope
    // Finding icons and migrating projects take these two services from the context. Providing
    // them here keeps the methods free of requirements, as the interface demands.
    const provideFiles = Effect.provideContext(
      Context.pick(FSUtil.Service, Global.Service)(yield* Effect.context<FSUtil.Service | Global.Service>()),
    )
    const fakeVcs = yield* decodeVcs(Flag.TESSARET_FAKE_VCS)

    const rowOf = (id: ProjectID) => Effect.orDie(projectRow(db, id))
    // Keeps the order of the places. A file with that path doesn't count as existing.
    const existing = (places: ReadonlyArray<string>) => Effect.filter(places, files.isDir, { concurrency: 8 })

    const update = Effect.fn("Project.update")(function* ({ projectID, name, icon, commands }: UpdateInput) {
      const { url: icon_url, override: icon_url_override, color: icon_color } = icon ?? {}
      // Undefined values are left out of the update, so `{ icon: { url } }` touches neither the
      // name nor the override. It also means that undefined can't clear a column.
      const changes = { name, icon_url, icon_url_override, icon_color, commands, time_updated: Date.now() }
      const query = db.update(ProjectTable).set(changes).where(eq(ProjectTable.id, projectID)).returning()
      const [row] = yield* Effect.orDie(query)
      if (!row) return yield* new NotFoundError({ projectID })
      return yield* announced(row)
    })

    // Failures are dropped, such as the project having vanished during the search: an icon isn't
    // worth troubling the caller for.
    const discover = Effect.fn("Project.discover")(
      function* ({ id, vcs, icon, worktree }: Info) {
        // An override counts as an icon, but a colour alone doesn't, so such a project still gets
        // its address filled in.
        if (vcs !== "git" || icon?.override || icon?.url) return
        const url = yield* provideFiles(findIcon(worktree))
        if (url !== undefined) yield* update({ projectID: id, icon: { url } })
      },
      (work) => Effect.ignore(work),
    )

    // Defects are caught along with failures and only logged, so an opening succeeds even when the
    // directory can't be noted.
    const saveDirectory = Effect.fn("Project.saveProjectDirectory")(
      function* (projectID: ProjectID, worktree: string) {
        yield* directories.create({ projectID, directory: yield* files.resolve(worktree) })
      },
      (save, projectID) =>
        Effect.catchCause(save, (cause) =>
          Effect.logWarning("project directory persistence failed", { projectID, cause: errorMessage(cause) }),
        ),
    )

    const openingOf = Effect.fnUntraced(function* ({ id, directory, vcs }: ProjectV2.Resolution) {
      const sandboxes = (yield* rowOf(id))?.sandboxes ?? []
      // The disk is looked at before the transaction, which then needn't wait for it. What goes in
      // is the set of missing places: of [a, b] with only a on disk, that is b. A sandbox added in
      // the meantime isn't in the set and so isn't mistaken for a vanished one.
      const present = yield* existing(sandboxes)
      return {
        id,
        worktree: vcs ? directory : AbsolutePath.make("/"),
        vcs: vcs?.type ?? fakeVcs,
        missing: new Set(sandboxes.filter((sandbox) => !present.includes(sandbox))),
      }
    })

    const fromDirectory = Effect.fn("Project.fromDirectory")(function* (directory: string) {
      yield* Effect.logInfo("fromDirectory", { directory })
      const resolution = yield* identity.resolve(directory)
      const { id, previous, vcs } = resolution
      // Must come before the opening is put together, because that reads the row of the new
      // identifier, which the migration may have changed.
      yield* provideFiles(migrateProject(db, identity.resolve, resolution))
      const opening = yield* openingOf(resolution)
      // Immediate takes the write lock at the start, so no other writer can change the row between
      // its reading and its writing.
      const record = db.transaction((tx) => recordOpening(tx, opening), { behavior: "immediate" })
      const row = yield* Effect.orDie(record)
      // The working tree of this directory. The project's own may be another: a second clone gets
      // its root here, while the project keeps the first.
      const sandbox = opening.worktree
      // A repository can have the shared identifier too, as one without commits or remote does.
      // There is nothing to note in it then.
      if (!vcs || id === ProjectID.global) return { project: yield* announced(row), sandbox }

      yield* saveDirectory(id, sandbox)
      const project = yield* announced(row)
      if (experimentalIconDiscovery) yield* Effect.forkIn(discover(project), scope)
      if (previous === id) return { project, sandbox }
      // Comes last on purpose. If a step before it fails, the repository still holds the former
      // identifier, and the next opening tries the move again.
      yield* identity.commit({ store: vcs.store, id })
      return { project, sandbox, formerID: previous ?? ProjectID.global }
    })

    // The change is given the list as read inside the transaction, never one the caller read
    // earlier. That is what lets several sandboxes be added at once.
    const changeSandboxes = Effect.fnUntraced(function* (
      id: ProjectID,
      change: (present: ReadonlyArray<AbsolutePath>) => ReadonlyArray<AbsolutePath>,
    ) {
      const write = Effect.fnUntraced(function* (tx: QueryBuilder) {
        const known = yield* projectRow(tx, id)
        const changes = { sandboxes: change(known?.sandboxes ?? []), time_updated: Date.now() }
        const [row] = yield* tx.update(ProjectTable).set(changes).where(eq(ProjectTable.id, id)).returning()
        // For an unknown project the list read is empty and the update matches no row. Dying
        // inside the transaction undoes it, and nothing is announced.
        return row ?? (yield* Effect.die(new Error(`Project not found: ${id}`)))
      })
      yield* announced(yield* Effect.orDie(db.transaction(write, { behavior: "immediate" })))
    })

    const setInitialized = Effect.fn("Project.setInitialized")((id: ProjectID) =>
      Effect.orDie(db.update(ProjectTable).set({ time_initialized: Date.now() }).where(eq(ProjectTable.id, id))),
    )

    // One listener for each instance, begun when `init` first asks for it there. Directories are
    // compared as they are written, so a command run in a subdirectory doesn't count.
    const listeners = yield* InstanceState.make((instance) => {
      const listen = events.listen(({ type, location, data }) =>
        type === "command.executed" && location?.directory === instance.directory && data.name === "init"
          ? setInitialized(ProjectID.make(instance.project.id))
          : Effect.void,
      )
      // Listening yields the effect that stops it, which is run when the instance is disposed.
      // Otherwise the listener would outlive its instance.
      return Effect.asVoid(Effect.acquireRelease(listen, (stop) => stop)).pipe(Effect.withSpan("Project.initState"))
    })

    return Service.of({
      fromDirectory,
      discover,
      list: Effect.fn("Project.list")(() =>
        Effect.map(Effect.orDie(db.select().from(ProjectTable)), (rows) => rows.map(fromRow)),
      ),
      get: Effect.fn("Project.get")((id) => Effect.map(rowOf(id), (row) => row && fromRow(row))),
      update,
      initGit: Effect.fn("Project.initGit")(function* ({ directory, project }) {
        if (project.vcs === "git") return project
        yield* initRepository(processes, directory)
        // Opened anew, since the project given describes the directory before it had git. The
        // identifier may still be the shared one afterwards.
        return (yield* fromDirectory(directory)).project
      }),
      setInitialized,
      init: Effect.fn("Project.init")(() => InstanceState.get(listeners)),
      sandboxes: Effect.fn("Project.sandboxes")((id) =>
        Effect.flatMap(rowOf(id), (row) => existing(row?.sandboxes ?? [])),
      ),
      addSandbox: Effect.fn("Project.addSandbox")((id, directory) => {
        // Removal resolves its path in the same way, so "a/../b" and "b" mean the same entry in
        // both.
        const sandbox = AbsolutePath.make(resolve(directory))
        // A sandbox already noted isn't added twice, but the project still gets a new time and is
        // announced.
        return changeSandboxes(id, (present) => (present.includes(sandbox) ? present : [...present, sandbox]))
      }),
      removeSandbox: Effect.fn("Project.removeSandbox")((id, directory) =>
        changeSandboxes(id, (present) => present.filter((sandbox) => sandbox !== resolve(directory))),
      ),
    })
  }),
)

/**
 * The global paths are among the dependencies although no method uses them directly: they are
 * handed on to the icon search and the migration.
 */
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Database.node,
    FSUtil.node,
    Global.node,
    AppProcess.node,
    ProjectV2.node,
    ProjectDirectories.node,
    EventV2Bridge.node,
    RuntimeFlags.node,
  ],
})

export const use = serviceUse(Service)
