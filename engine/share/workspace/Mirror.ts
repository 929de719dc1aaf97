/**
 * Copies of the sessions that run in remote workspaces. The engine there tells of every change; what was missed is fetched
 * whenever the line is there again. Both engines then have the same events.
 */
import { Effect, Schema, Stream } from "effect"
import * as HttpClient from "effect/http/HttpClient"
import * as Database from "../../foundation/database/Database.ts"
import { and, eq, inArray, isNull, ne, or } from "../../foundation/database/drizzle.ts"
import { EventSequenceTable } from "../../foundation/database/tables/event.ts"
import { SessionTable } from "../../foundation/database/tables/session.ts"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import { type GlobalEvent, GlobalBus } from "../../foundation/event/GlobalBus.ts"
import { WorkspaceRef } from "../../foundation/instance/InstanceRef.ts"
import type { Info, RemoteTarget } from "../../plugin/WorkspaceAdapter.ts"
import * as SessionEvent from "../../session/record/sessionEvents.ts"
import * as RemoteEngine from "./RemoteEngine.ts"
import { serverSentRecords } from "./serverSentRecords.ts"
import { type Status, SyncHttpError } from "./WorkspaceInfo.ts"

const event = { id: EventV2.ID, seq: Schema.Int, type: Schema.String, data: Schema.Unknown }
const History = Schema.Array(Schema.Struct({ ...event, aggregate_id: Schema.String }))
const readHistory = Schema.decodeUnknownEffect(History)
const isEvent = Schema.is(Schema.Struct({ ...event, aggregateID: Schema.String }))

const isRecord = (value: unknown): value is GlobalEvent =>
  typeof (value as GlobalEvent | null)?.payload === "object" && (value as GlobalEvent).payload !== null

const deletion = EventV2.versionedType(SessionEvent.Deleted.type, SessionEvent.Deleted.durable.version)

/** The other engine says something every ten seconds. */
const silence = "1 minute"

/** In seconds. */
const pauseAfter = (failures: number) => Math.min(120, 2 ** failures)

const refused =
  (what: string) =>
  ({ status, body }: RemoteEngine.Refused) =>
    new SyncHttpError({ message: `Workspace ${what} HTTP failure: ${status} ${body}`.trim(), status, body })

/** Whether the event is here now. */
type Copier = (event: EventV2.SerializedEvent) => Effect.Effect<boolean>

export const make = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const events = yield* EventV2Bridge.Service
  const remote = RemoteEngine.make(yield* HttpClient.HttpClient)

  /** A workspace may tell of its own sessions and of new ones. All others are none of its business. */
  const isOfWorkspace = Effect.fnUntraced(function* ({ id }: Info, sessionID: string) {
    const { aggregate_id, owner_id } = EventSequenceTable
    const [known] = yield* db.select({ owner_id }).from(EventSequenceTable).where(eq(aggregate_id, sessionID))
    if (known) return known.owner_id === id
    return (
      (yield* db.select({ id: SessionTable.id }).from(SessionTable).where(eq(SessionTable.id, sessionID))).length === 0
    )
  }, Effect.orDie)

  const copy = Effect.fnUntraced(function* (workspace: Info, event: EventV2.SerializedEvent) {
    if (!(yield* isOfWorkspace(workspace, event.aggregateID))) return
    yield* events.replay(event, { publish: true, ownerID: workspace.id })
    if (event.type === deletion) yield* events.remove(event.aggregateID)
  })

  /** Of a session whose copy can't be continued, the rest is left out: the others go on. */
  const makeCopier = (workspace: Info): Copier => {
    const leftOut = new Set<string>()
    return (event: EventV2.SerializedEvent) => {
      const { aggregateID: sessionID } = event
      if (leftOut.has(sessionID)) return Effect.succeed(false)
      return copy(workspace, event).pipe(
        Effect.as(true),
        Effect.provideService(WorkspaceRef, workspace.id),
        Effect.catchDefect((error) => {
          leftOut.add(sessionID)
          const facts = { workspaceID: workspace.id, sessionID, error: errorMessage(error) }
          return Effect.as(Effect.logWarning("failed to replay global event", facts), false)
        }),
      )
    }
  }

  /** Sessions that came back from the workspace are named too, or it would send all of them each time. */
  const knownSequences = ({ id, projectID }: Info) =>
    db
      .select()
      .from(EventSequenceTable)
      .where(inArray(EventSequenceTable.owner_id, [id, projectID]))
      .pipe(
        Effect.map((rows) => Object.fromEntries(rows.map(({ aggregate_id, seq }) => [aggregate_id, seq]))),
        Effect.orDie,
      )

  const fetchMissed = Effect.fn("Workspace.syncHistory")(function* (
    workspace: Info,
    target: RemoteTarget,
    take: Copier,
  ) {
    const known = yield* knownSequences(workspace)
    const response = yield* Effect.catchTag(
      remote.post(target, "/sync/history", known),
      "WorkspaceRequestRefused",
      (no) => Effect.fail(refused("history")(no)),
    )
    for (const { aggregate_id, ...event } of yield* readHistory(yield* response.json))
      yield* take({ ...event, aggregateID: aggregate_id })
  })

  const onTheWay = new Set<string>()

  /** While it moves, a session may belong to another place than the one that it names. */
  const whileMoving = <A, E, R>(sessionID: string, work: Effect.Effect<A, E, R>) =>
    Effect.acquireUseRelease(
      Effect.sync(() => onTheWay.add(sessionID)),
      () => work,
      () => Effect.sync(() => onTheWay.delete(sessionID)),
    )

  /** Those that a move has left between two places, because this engine ended in the middle. */
  const findStranded = ({ id }: Info, way: "there" | "back") => {
    const { id: sessionID, workspace_id, project_id } = SessionTable
    const { aggregate_id, owner_id } = EventSequenceTable
    return db
      .select({ sessionID, workspace_id, project_id })
      .from(EventSequenceTable)
      .innerJoin(SessionTable, eq(sessionID, aggregate_id))
      .where(
        way === "there"
          ? and(eq(owner_id, id), or(isNull(workspace_id), ne(workspace_id, id)))
          : and(eq(workspace_id, id), ne(owner_id, id)),
      )
      .pipe(
        Effect.map((rows) => rows.filter((row) => !onTheWay.has(row.sessionID))),
        Effect.orDie,
      )
  }

  /** The history tells which sessions the other engine has taken over. Nobody would write the others. */
  const catchUp = Effect.fnUntraced(function* (workspace: Info, target: RemoteTarget, take: Copier) {
    // These never left: the other engine still writes them.
    for (const { sessionID } of yield* findStranded(workspace, "back")) yield* events.claim(sessionID, workspace.id)
    const stranded = new Set((yield* findStranded(workspace, "there")).map(({ sessionID }) => sessionID))
    yield* fetchMissed(workspace, target, take)
    if (stranded.size === 0) return
    for (const { sessionID, workspace_id, project_id } of yield* findStranded(workspace, "there"))
      if (stranded.has(sessionID)) yield* events.claim(sessionID, workspace_id ?? project_id)
  })

  const hear = Effect.fnUntraced(function* ({ id: workspaceID }: Info, take: Copier, record: unknown) {
    if (!isRecord(record) || record.payload.type === "server.heartbeat") return
    const { directory, project, payload } = record
    if (payload.type === "sync" && !(isEvent(payload.syncEvent) && (yield* take(payload.syncEvent)))) return
    yield* Effect.try(() => GlobalBus.emit("event", { directory, project, payload, workspace: workspaceID })).pipe(
      Effect.catch((error) => Effect.logWarning("failed to emit global event", { workspaceID, error })),
    )
  })

  /** Goes on until it is interrupted: the other engine may be gone for a while. */
  const syncWorkspaceLoop = Effect.fn("Workspace.syncWorkspaceLoop")(function* (
    workspace: Info,
    target: RemoteTarget,
    setStatus: (status: Status) => Effect.Effect<void>,
  ) {
    yield* events.follow(workspace.id)
    let failures = 0
    const follow = Effect.gen(function* () {
      yield* setStatus("connecting")
      const take = makeCopier(workspace)
      const response = yield* Effect.catchTag(
        remote.get(target, "/global/event", "text/event-stream"),
        "WorkspaceRequestRefused",
        (no) => Effect.fail(refused("sync")(no)),
      )
      // What happens meanwhile waits in the stream.
      yield* catchUp(workspace, target, take)
      failures = 0
      yield* setStatus("connected")
      const records = serverSentRecords(Stream.timeout(response.stream, silence))
      yield* Effect.ignore(Stream.runForEach(records, (record) => hear(workspace, take, record)))
      yield* setStatus("disconnected")
    })
    const retry = Effect.fnUntraced(function* (error: unknown) {
      yield* setStatus("error")
      const facts = { workspace: workspace.name, error: errorMessage(error) }
      yield* Effect.logWarning("failed to connect to global sync", facts)
    })
    while (true) {
      yield* follow.pipe(Effect.scoped, Effect.catch(retry))
      yield* Effect.sleep(`${pauseAfter(failures++)} seconds`)
    }
  }, Effect.scoped)

  return {
    syncHistory: (workspace: Info, target: RemoteTarget) => fetchMissed(workspace, target, makeCopier(workspace)),
    syncWorkspaceLoop,
    whileMoving,
  }
})
