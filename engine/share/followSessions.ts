/** Shares sessions of one directory, and tells the share service of every change that is made to them from then on. */
import { Cause, Effect } from "effect"
import { errorWithCauses } from "../foundation/error/errorFormat.ts"
import type * as Event from "../foundation/event/Event.ts"
import type * as EventV2 from "../foundation/event/EventV2.ts"
import type { SessionID } from "../foundation/identifier/SessionID.ts"
import { type InstanceContext, InstanceRef } from "../foundation/instance/InstanceRef.ts"
import type * as Provider from "../provider/Provider.ts"
import type { Message } from "../session/record/Message.ts"
import * as Session from "../session/Session.ts"
import type { ShareItem } from "./ShareItem.ts"
import { sharedModels } from "./sharedModels.ts"
import * as ShareQueue from "./ShareQueue.ts"
import type { ShareRemovals } from "./ShareRemovals.ts"
import type { ShareService } from "./ShareService.ts"
import type { ShareStore } from "./ShareStore.ts"

interface Needed {
  readonly events: EventV2.Interface
  readonly providers: Provider.Interface
  readonly sessions: Session.Interface
  readonly service: ShareService
  readonly store: ShareStore
  readonly removals: ShareRemovals
}

const on = <D extends Event.Definition>(
  { type }: D,
  handler: (data: D["data"]["Type"]) => Effect.Effect<void>,
): readonly [string, (data: any) => Effect.Effect<void>] => [type, handler]

export const followSessions = ({ events, providers, sessions, service, store, removals }: Needed) =>
  Effect.fnUntraced(function* (instance: InstanceContext) {
    const scope = yield* Effect.scope

    const inBackground: ShareQueue.InBackground = (failure, facts, work) =>
      work.pipe(
        Effect.catchCause((cause) =>
          Effect.logError(failure, { ...facts, cause: errorWithCauses(Cause.squash(cause)) }),
        ),
        Effect.provideService(InstanceRef, instance),
        Effect.forkIn(scope),
        Effect.asVoid,
      )
    const queue = yield* ShareQueue.make(service, store, inBackground)

    const syncModels = Effect.fnUntraced(function* (sessionID: SessionID, messages: ReadonlyArray<Message>) {
      if (yield* queue.shareOf(sessionID)) yield* queue.sync(sessionID, [yield* sharedModels(providers, messages)])
    })

    const full = Effect.fn("ShareNext.full")(function* (sessionID: SessionID) {
      yield* Effect.logInfo("full sync", { sessionID })
      const session = yield* sessions.get(sessionID)
      const diff = yield* sessions.diff(sessionID)
      const messages = yield* sessions.messages({ sessionID })
      const infos = messages.map(({ info }) => info)
      yield* queue.complete(sessionID, [
        { type: "session", data: session },
        ...infos.map((data): ShareItem => ({ type: "message", data })),
        ...messages.flatMap(({ parts }) => parts.map((data): ShareItem => ({ type: "part", data }))),
        { type: "session_diff", data: diff },
      ])
      yield* syncModels(sessionID, infos)
    })

    const create = Effect.fnUntraced(function* (sessionID: SessionID) {
      yield* Effect.logInfo("creating share", { sessionID })
      const share = yield* service.create(sessionID)
      yield* store.set(sessionID, share)
      yield* removals.remember(sessionID, share)
      queue.setShare(sessionID, share)
      yield* inBackground("share full sync failed", { sessionID }, full(sessionID))
      return share
    })

    /** Another engine may have shared it. The row of a deleted session is gone already. */
    const shareOf = Effect.fnUntraced(function* (sessionID: SessionID) {
      return (yield* store.get(sessionID)) ?? (yield* queue.shareOf(sessionID))
    })

    const remove = Effect.fnUntraced(function* (sessionID: SessionID) {
      yield* Effect.logInfo("removing share", { sessionID })
      const share = yield* shareOf(sessionID)
      if (share) yield* service.remove(share, yield* removals.hostOf(share))
      yield* store.delete(sessionID)
      if (share) yield* removals.forget(share)
      queue.setShare(sessionID, undefined)
    })

    const removeDeleted = Effect.fnUntraced(function* (sessionID: SessionID) {
      const share = yield* shareOf(sessionID)
      queue.setShare(sessionID, undefined)
      if (!share) return
      yield* removals.remember(sessionID, share)
      yield* removals.catchUp
    })

    const sync = (sessionID: SessionID, item: ShareItem) => queue.sync(sessionID, [item])

    /** Whoever changes a session doesn't wait for somebody else's server. */
    const later = ({ type }: Event.Definition, work: Effect.Effect<void, unknown>) =>
      inBackground("share subscriber failed", { type }, work)

    const handlers = new Map([
      on(Session.Event.Updated, ({ sessionID, info }) => sync(sessionID, { type: "session", data: info })),
      on(Session.Event.MessageUpdated, ({ sessionID, info }) =>
        Effect.andThen(
          sync(sessionID, { type: "message", data: info }),
          info.role === "user" ? later(Session.Event.MessageUpdated, syncModels(sessionID, [info])) : Effect.void,
        ),
      ),
      on(Session.Event.PartUpdated, ({ sessionID, part }) => sync(sessionID, { type: "part", data: part })),
      on(Session.Event.Diff, ({ sessionID, diff }) => sync(sessionID, { type: "session_diff", data: diff })),
      on(Session.Event.Deleted, ({ sessionID }) => later(Session.Event.Deleted, removeDeleted(sessionID))),
    ])

    const listener = ({ type, data, location }: Event.Envelope) =>
      (location?.directory === instance.directory && handlers.get(type)?.(data)) || Effect.void
    yield* Effect.asVoid(Effect.acquireRelease(events.listen(listener), (stop) => stop))
    return { create, remove }
  })
