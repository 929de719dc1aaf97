/**
 * Further places in which sessions of a project can run: working trees here, or other engines that plugins offer. Of those
 * the engine keeps a copy of every session.
 */
import { Cause, Context, Effect, FiberMap, Layer } from "effect"
import * as Auth from "../../foundation/credential/Auth.ts"
import * as Database from "../../foundation/database/Database.ts"
import { asc, eq, inArray } from "../../foundation/database/drizzle.ts"
import { EventSequenceTable } from "../../foundation/database/tables/event.ts"
import { WorkspaceTable } from "../../foundation/database/tables/project.ts"
import { SessionTable } from "../../foundation/database/tables/session.ts"
import * as RuntimeFlags from "../../foundation/environment/RuntimeFlags.ts"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import { GlobalBus } from "../../foundation/event/GlobalBus.ts"
import * as FSUtil from "../../foundation/filesystem/FSUtil.ts"
import { ProjectID } from "../../foundation/identifier/ProjectID.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as Slug from "../../foundation/identifier/Slug.ts"
import { WorkspaceID } from "../../foundation/identifier/WorkspaceID.ts"
import { InstanceRef } from "../../foundation/instance/InstanceRef.ts"
import * as LayerNode from "../../foundation/service/LayerNode.ts"
import { httpClient } from "../../foundation/service/LayerNodePlatform.ts"
import { serviceUse } from "../../foundation/service/serviceUse.ts"
import * as Vcs from "../../git/Vcs.ts"
import * as SessionPrompt from "../../loop/SessionPrompt.ts"
import type { Configured, Target } from "../../plugin/WorkspaceAdapter.ts"
import * as WorkspaceAdapters from "../../plugin/WorkspaceAdapters.ts"
import * as InstanceStore from "../../project/InstanceStore.ts"
import * as Project from "../../project/Project.ts"
import * as Worktree from "../../project/worktree/Worktree.ts"
import * as Session from "../../session/Session.ts"
import * as Adapters from "./Adapters.ts"
import * as Mirror from "./Mirror.ts"
import { makeSessionWarp, type WarpError } from "./sessionWarp.ts"
import { waitOnBus } from "./waitOnBus.ts"
import {
  type ConnectionStatus,
  CreateFailed,
  type CreateInput,
  type Fence,
  type Info,
  type SessionWarpInput,
  type Status,
  StatusChanged,
  SyncTimeoutError,
} from "./WorkspaceInfo.ts"

export * from "./WorkspaceInfo.ts"

interface Project {
  readonly id: string
}

export interface Interface {
  /** The kinds of workspaces that a project can have. */
  readonly adapters: (
    project: Project,
  ) => ReadonlyArray<{ readonly type: string; readonly name: string; readonly description: string }>
  /** A creation that fails leaves nothing behind. */
  readonly create: (input: CreateInput) => Effect.Effect<Info, CreateFailed>
  readonly list: (project: Project) => Effect.Effect<ReadonlyArray<Info>>
  /** Notes workspaces that exist without the engine's doing. */
  readonly syncList: (project: Project) => Effect.Effect<void>
  readonly get: (id: WorkspaceID) => Effect.Effect<Info | undefined>
  /** Its sessions go too. */
  readonly remove: (id: WorkspaceID) => Effect.Effect<Info | undefined>
  readonly status: () => Effect.Effect<ReadonlyArray<ConnectionStatus>>
  /** Whether its sessions are being copied. */
  readonly isSyncing: (id: WorkspaceID) => Effect.Effect<boolean>
  readonly startWorkspaceSyncing: (projectID: string) => Effect.Effect<void>
  /** Returns when the copies are as far as that. */
  readonly waitForSync: (id: WorkspaceID, fence: Fence) => Effect.Effect<void, SyncTimeoutError>
  /** Where the workspace is reached. */
  readonly target: (workspace: Info) => Effect.Effect<Target, unknown>
  /** Moves a session into a workspace, or back. */
  readonly sessionWarp: (input: SessionWarpInput) => Effect.Effect<void, WarpError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Workspace") {}

type Row = typeof WorkspaceTable.$inferSelect

const fromRow = ({ id, project_id, time_used, extra, ...row }: Row): Info => ({
  ...row,
  id: WorkspaceID.make(id),
  extra: extra as Info["extra"],
  projectID: ProjectID.make(project_id),
  timeUsed: time_used,
})

const recordOf = (id: WorkspaceID, projectID: ProjectID, configured: typeof Configured.Type): Info => {
  const { type, name, branch = null, directory = null, extra = null } = configured
  return { id, type, name, branch, directory, extra, projectID, timeUsed: Date.now() }
}

const telemetry = ["OTEL_EXPORTER_OTLP_HEADERS", "OTEL_EXPORTER_OTLP_ENDPOINT", "OTEL_RESOURCE_ATTRIBUTES"]

export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    const credentials = yield* Auth.Service
    const files = yield* FSUtil.Service
    const flags = yield* RuntimeFlags.Service
    const sessions = yield* Session.Service
    const instances = yield* InstanceStore.Service
    const projects = yield* Project.Service
    const adapters = yield* Adapters.make
    const mirror = yield* Mirror.make
    const syncFibers = yield* FiberMap.make<WorkspaceID>()
    const connections = new Map<WorkspaceID, ConnectionStatus>()

    /** The plugins that know a workspace start with its project. */
    const target = Effect.fnUntraced(function* (workspace: Info) {
      const project = (yield* InstanceRef) ? undefined : yield* projects.get(workspace.projectID)
      const found = adapters.target(workspace)
      return yield* project ? instances.provide({ directory: project.worktree }, found) : found
    })

    const setStatus = (workspaceID: WorkspaceID, status: Status) =>
      Effect.sync(() => {
        if (connections.get(workspaceID)?.status === status) return
        const properties: ConnectionStatus = { workspaceID, status }
        connections.set(workspaceID, properties)
        const payload = { type: StatusChanged.type, properties }
        GlobalBus.emit("event", { directory: "global", workspace: workspaceID, payload })
      })

    const isSyncing = (id: WorkspaceID) =>
      Effect.map(FiberMap.has(syncFibers, id), (isRunning) => isRunning && connections.get(id)?.status !== "error")

    /** Why nobody can work there at the moment. */
    const fail = (id: WorkspaceID, message: string) => (cause: Cause.Cause<unknown>) =>
      Effect.andThen(
        setStatus(id, "error"),
        Effect.logWarning(message, { workspaceID: id, error: errorMessage(Cause.squash(cause)) }),
      )

    const startSync = Effect.fn("Workspace.startSync")(
      function* (workspace: Info) {
        if (!flags.experimentalWorkspaces) return
        const { id } = workspace
        const place = yield* target(workspace)
        if (place.type === "local")
          return yield* setStatus(id, (yield* files.existsSafe(place.directory)) ? "connected" : "error")
        if (yield* isSyncing(id)) return
        yield* setStatus(id, "disconnected")
        const loop = mirror.syncWorkspaceLoop(workspace, place, (status) => setStatus(id, status))
        yield* FiberMap.run(syncFibers, id, Effect.catchCause(loop, fail(id, "workspace listener failed")))
      },
      (work, { id }) => Effect.catchCause(work, fail(id, "workspace target failed")),
    )

    const stopSync = Effect.fn("Workspace.stopSync")(function* (id: WorkspaceID) {
      yield* FiberMap.remove(syncFibers, id)
      connections.delete(id)
    })

    const insert = ({ projectID, timeUsed, ...info }: Info) =>
      db.insert(WorkspaceTable).values({ ...info, project_id: projectID, time_used: timeUsed })

    const forget = (id: WorkspaceID) => Effect.orDie(db.delete(WorkspaceTable).where(eq(WorkspaceTable.id, id)))

    const list: Interface["list"] = Effect.fn("Workspace.list")(({ id }) =>
      db
        .select()
        .from(WorkspaceTable)
        .where(eq(WorkspaceTable.project_id, id))
        .orderBy(asc(WorkspaceTable.id))
        .pipe(
          Effect.map((rows) => rows.map(fromRow)),
          Effect.orDie,
        ),
    )

    const get: Interface["get"] = Effect.fn("Workspace.get")(function* (id) {
      const [row] = yield* Effect.orDie(db.select().from(WorkspaceTable).where(eq(WorkspaceTable.id, id)))
      return row && fromRow(row)
    })

    /** For an engine that is started in the workspace. */
    const environmentOf = Effect.fnUntraced(function* ({ id }: Info) {
      return {
        ...Object.fromEntries(telemetry.map((name) => [name, process.env[name]])),
        TESSARET_AUTH_CONTENT: JSON.stringify(yield* credentials.all()),
        TESSARET_WORKSPACE_ID: id,
        TESSARET_EXPERIMENTAL_WORKSPACES: "true",
      }
    })

    const isSettled = (id: WorkspaceID) =>
      Effect.sync(() => ["connected", "error"].includes(connections.get(id)?.status ?? ""))

    const removePlace = (workspace: Info) =>
      Effect.catchCause(adapters.remove(workspace), (cause) =>
        Effect.logError("adapter not available when removing workspace", {
          type: workspace.type,
          error: errorMessage(Cause.squash(cause)),
        }),
      )

    const build = Effect.fnUntraced(function* (workspace: Info) {
      yield* adapters.create(workspace, yield* environmentOf(workspace))
      yield* startSync(workspace)
      yield* waitOnBus(
        isSettled(workspace.id),
        (event) => event.workspace === workspace.id,
        () => new CreateFailed({ message: "Timed out waiting for global event" }),
      )
    })

    const create = Effect.fnUntraced(function* ({
      id: given,
      type,
      branch = null,
      projectID,
      extra = null,
    }: CreateInput) {
      if (!flags.experimentalWorkspaces) return yield* new CreateFailed({ message: "Workspaces are switched off" })
      if (given !== undefined && !given.startsWith("wrk"))
        return yield* new CreateFailed({ message: `ID ${given} does not start with wrk` })
      const id = WorkspaceID.ascending(given)
      const proposed = recordOf(id, projectID, { type, name: Slug.create(), branch, extra })
      const workspace = recordOf(id, projectID, yield* adapters.configure(proposed))
      yield* insert(workspace)
      const undo = stopSync(id).pipe(Effect.andThen(removePlace(workspace)), Effect.andThen(forget(id)))
      yield* Effect.onError(build(workspace), () => undo)
      return workspace
    })

    /** The sessions whose parent goes with them aren't removed again. */
    const removeSessions = Effect.fnUntraced(function* (id: WorkspaceID) {
      const rows = yield* Effect.orDie(db.select().from(SessionTable).where(eq(SessionTable.workspace_id, id)))
      const all = new Set(rows.map((row) => row.id))
      const roots = rows.filter(({ parent_id }) => parent_id === null || !all.has(parent_id))
      yield* Effect.forEach(roots, (row) => Effect.ignore(sessions.remove(SessionID.make(row.id))), { discard: true })
    })

    const isReached = (fence: Fence) =>
      Effect.gen(function* () {
        const ids = Object.keys(fence)
        const rows = yield* db.select().from(EventSequenceTable).where(inArray(EventSequenceTable.aggregate_id, ids))
        const present = new Map(rows.map(({ aggregate_id, seq }) => [aggregate_id, seq]))
        return ids.every((id) => (present.get(id) ?? -1) >= fence[id]!)
      }).pipe(Effect.orDie)

    const sessionWarp = yield* makeSessionWarp({ get, startSync, target, mirror })

    return Service.of({
      adapters: ({ id }) => adapters.describe(id),
      create: Effect.fn("Workspace.create")((input) =>
        Effect.catchCause(create(input), (cause) =>
          Cause.hasInterruptsOnly(cause)
            ? Effect.interrupt
            : new CreateFailed({ message: errorMessage(Cause.squash(cause)) || "Workspace creation failed" }),
        ),
      ),
      list,
      syncList: Effect.fn("Workspace.syncList")(function* (project) {
        const projectID = ProjectID.make(project.id)
        const names = new Set((yield* list(project)).map(({ name }) => name))
        for (const found of yield* adapters.list(projectID)) {
          if (names.has(found.name)) continue
          names.add(found.name)
          const workspace = recordOf(WorkspaceID.ascending(), found.projectID ?? projectID, found)
          yield* Effect.orDie(insert(workspace))
          yield* startSync(workspace)
        }
      }),
      get,
      remove: Effect.fn("Workspace.remove")(function* (id) {
        // Otherwise the copies would come back.
        yield* stopSync(id)
        yield* removeSessions(id)
        const workspace = yield* get(id)
        if (!workspace) return undefined
        yield* removePlace(workspace)
        yield* forget(id)
        return workspace
      }),
      status: Effect.fn("Workspace.status")(() => Effect.sync(() => [...connections.values()])),
      isSyncing,
      startWorkspaceSyncing: Effect.fn("Workspace.startWorkspaceSyncing")(function* (projectID) {
        yield* Effect.forEach(yield* list({ id: projectID }), startSync, { concurrency: "unbounded", discard: true })
      }),
      waitForSync: Effect.fn("Workspace.waitForSync")((id, fence) =>
        waitOnBus(
          isReached(fence),
          ({ workspace, payload }) => workspace === id || payload.type === "sync",
          () =>
            new SyncTimeoutError({
              message: `Timed out waiting for sync fence: ${JSON.stringify(fence)}`,
              state: fence,
            }),
        ),
      ),
      target,
      sessionWarp,
    })
  }),
)

export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [
    Auth.node,
    Database.node,
    EventV2Bridge.node,
    FSUtil.node,
    httpClient,
    InstanceStore.node,
    Project.node,
    RuntimeFlags.node,
    Session.node,
    SessionPrompt.node,
    Vcs.node,
    WorkspaceAdapters.node,
    Worktree.node,
  ],
})

export const use = serviceUse(Service)
