/**
 * Moves a session to another place: into a workspace, from one to another, or back to the project. Its work stops, its
 * changes come along if wanted, and only when all of that has succeeded the new place takes over.
 */
import { Effect, Result, Schedule } from "effect"
import * as HttpClient from "effect/http/HttpClient"
import * as Database from "../../foundation/database/Database.ts"
import { and, asc, eq, gt } from "../../foundation/database/drizzle.ts"
import { EventTable } from "../../foundation/database/tables/event.ts"
import { errorMessage } from "../../foundation/error/errorFormat.ts"
import * as EventV2Bridge from "../../foundation/event/EventV2Bridge.ts"
import type { WorkspaceID } from "../../foundation/identifier/WorkspaceID.ts"
import * as InstanceState from "../../foundation/instance/InstanceState.ts"
import * as Vcs from "../../git/Vcs.ts"
import * as SessionPrompt from "../../loop/SessionPrompt.ts"
import type { Info, RemoteTarget, Target } from "../../plugin/WorkspaceAdapter.ts"
import * as InstanceStore from "../../project/InstanceStore.ts"
import type { NotFoundError as SessionNotFound } from "../../session/NotFoundError.ts"
import * as Session from "../../session/Session.ts"
import type * as Mirror from "./Mirror.ts"
import * as RemoteEngine from "./RemoteEngine.ts"
import {
  ChangesLeftBehind,
  NotFoundError,
  SessionEventsNotFoundError,
  SessionWarpHttpError,
  type SessionWarpInput,
} from "./WorkspaceInfo.ts"

export type WarpError =
  | NotFoundError
  | SessionNotFound
  | SessionEventsNotFoundError
  | SessionWarpHttpError
  | ChangesLeftBehind
  | Vcs.VcsPatchApplyError

interface Needed {
  readonly get: (id: WorkspaceID) => Effect.Effect<Info | undefined>
  readonly startSync: (workspace: Info) => Effect.Effect<void>
  readonly target: (workspace: Info) => Effect.Effect<Target, unknown>
  readonly mirror: Effect.Success<typeof Mirror.make>
}

/** Where a session works. Without a workspace, that is a folder of the project. */
type Place = Target & { readonly workspace?: Info | undefined }

const batchSize = 10

/** At most, in milliseconds. */
const notingTakes = 5000

const leftBehind = (error: unknown) =>
  new ChangesLeftBehind({ message: `The changes can't be taken along: ${errorMessage(error)}` })

export const makeSessionWarp = Effect.fnUntraced(function* ({ get, startSync, target, mirror }: Needed) {
  const { db } = yield* Database.Service
  const events = yield* EventV2Bridge.Service
  const instances = yield* InstanceStore.Service
  const prompts = yield* SessionPrompt.Service
  const sessions = yield* Session.Service
  const vcs = yield* Vcs.Service
  const remote = RemoteEngine.make(yield* HttpClient.HttpClient)

  const placeIn = (workspace: Info) =>
    target(workspace).pipe(
      Effect.map((found): Place => ({ ...found, workspace })),
      Effect.mapError((error) => new ChangesLeftBehind({ message: errorMessage(error) })),
    )

  const requirePlace = Effect.fnUntraced(function* (workspaceID: WorkspaceID) {
    const workspace = yield* get(workspaceID)
    if (workspace) return yield* placeIn(workspace)
    return yield* new NotFoundError({ message: `Workspace not found: ${workspaceID}`, workspaceID })
  })

  /**
   * What an answer has changed in files is noted when its turn is over. Those who work where the session was couldn't add
   * it any more.
   */
  const awaitNotes = Effect.fnUntraced(function* (
    sessionID: Session.Info["id"],
    refresh: Effect.Effect<void, unknown>,
  ) {
    const isNoted = Effect.gen(function* () {
      yield* refresh
      const asked = yield* sessions.findMessage(sessionID, ({ info }) => info.role === "user")
      const answer = yield* sessions.findMessage(sessionID, ({ info }) => info.role === "assistant")
      const end = answer?.info.role === "assistant" ? (answer.info.time.completed ?? 0) : 0
      const isOver = Date.now() - end > notingTakes
      return isOver || (asked?.info.role === "user" && asked.info.summary?.diffs !== undefined)
    })
    const untilThen = { until: (isDone: boolean) => isDone, schedule: Schedule.spaced("200 millis") }
    yield* Effect.timeoutOption(Effect.repeat(isNoted, untilThen), notingTakes)
  })

  /** Whatever the session does would go on in the old place. One that can't be reached any more can still be left. */
  const stop = Effect.fnUntraced(function* (place: Place, session: Session.Info) {
    const { id: sessionID } = session
    if (place.type === "local") {
      yield* instances.provide(place, prompts.cancel(sessionID))
      return yield* Effect.ignore(awaitNotes(sessionID, Effect.void))
    }
    const { workspace } = place
    yield* remote.post(place, `/session/${sessionID}/abort`).pipe(
      Effect.andThen(awaitNotes(sessionID, mirror.syncHistory(workspace!, place))),
      Effect.catch((error) =>
        Effect.logWarning("session warp final source sync failed", {
          workspaceID: workspace!.id,
          sessionID,
          error: errorMessage(error),
        }),
      ),
    )
  })

  const changesIn = (place: Place) =>
    place.type === "local"
      ? instances.provide(place, vcs.diffRaw())
      : remote.get(place, "/vcs/diff/raw").pipe(
          Effect.flatMap(({ text }) => text),
          Effect.mapError(leftBehind),
        )

  const apply = (place: Place, patch: string) =>
    place.type === "local"
      ? instances.provide(place, vcs.apply({ patch }))
      : Effect.mapError(remote.post(place, "/vcs/apply", { patch }), leftBehind)

  /** Gives the place in the history up to which the other engine has it. */
  const send = Effect.fnUntraced(function* (
    place: RemoteTarget,
    workspace: Info,
    sessionID: Session.Info["id"],
    after = -1,
  ) {
    const { aggregate_id, seq } = EventTable
    const rows = yield* db
      .select()
      .from(EventTable)
      .where(and(eq(aggregate_id, sessionID), gt(seq, after)))
      .orderBy(asc(seq))
      .pipe(Effect.orDie)
    for (let start = 0; start < rows.length; start += batchSize) {
      const batch = rows
        .slice(start, start + batchSize)
        .map(({ aggregate_id: aggregateID, ...event }) => ({ ...event, aggregateID }))
      yield* remote.post(place, "/sync/replay", { directory: workspace.directory ?? "", events: batch })
    }
    return rows.at(-1)?.seq ?? after
  })

  const moveAway = Effect.fnUntraced(function* (place: RemoteTarget, workspace: Info, session: Session.Info) {
    const { id: sessionID, projectID } = session
    const workspaceID = workspace.id
    const refusal = (what: string) => (error: unknown) => {
      const { status, body } = error instanceof RemoteEngine.Refused ? error : { status: 0, body: errorMessage(error) }
      const message = `Failed to ${what} session ${sessionID} into workspace ${workspaceID}: HTTP ${status} ${body}`
      return new SessionWarpHttpError({ message, workspaceID, sessionID, status, body })
    }
    const sent = yield* Effect.mapError(send(place, workspace, sessionID), refusal("warp"))
    if (sent < 0)
      return yield* new SessionEventsNotFoundError({ message: `No events found for session: ${sessionID}`, sessionID })

    const handOver = Effect.gen(function* () {
      yield* startSync(workspace)
      yield* events.claim(sessionID, workspaceID)
      // From here on nobody can add anything, and the other engine gets the rest.
      yield* Effect.mapError(send(place, workspace, sessionID, sent), refusal("warp"))
      yield* Effect.mapError(remote.post(place, "/sync/steal", { sessionID }), refusal("steal"))
    })
    yield* Effect.onError(handOver, () => events.claim(sessionID, session.workspaceID ?? projectID))
    // That the session has moved is an event of the other engine, as all that follows.
    yield* mirror
      .syncHistory(workspace, place)
      .pipe(
        Effect.catch((error) =>
          Effect.logWarning("a moved session isn't copied yet", { workspaceID, sessionID, error: errorMessage(error) }),
        ),
      )
  })

  return Effect.fn("Workspace.sessionWarp")(function* ({ workspaceID, sessionID, copyChanges }: SessionWarpInput) {
    const here = yield* InstanceState.context
    const destination: Place =
      workspaceID === null ? { type: "local", directory: here.directory } : yield* requirePlace(workspaceID)
    const session = yield* sessions.get(sessionID)
    if (workspaceID !== null && workspaceID === session.workspaceID) return
    const former = session.workspaceID && (yield* get(session.workspaceID))
    const source = yield* Effect.result(
      former ? placeIn(former) : Effect.succeed<Place>({ type: "local", directory: session.directory }),
    )

    // The plugin that knows the place may be gone. Nothing goes on there then.
    if (Result.isSuccess(source)) yield* stop(source.success, session)
    const patch = copyChanges ? yield* changesIn(yield* Effect.fromResult(source)) : ""
    if (patch) yield* apply(destination, patch)
    if (destination.type === "remote")
      return yield* mirror.whileMoving(sessionID, moveAway(destination, destination.workspace!, session))
    const takeOver = Effect.andThen(
      events.claim(sessionID, workspaceID ?? session.projectID),
      sessions.setWorkspace({ sessionID, workspaceID: workspaceID ?? undefined }),
    )
    yield* mirror.whileMoving(sessionID, takeOver)
  })
})
