/**
 * The store of sessions. It reads the tables and changes them through events only, which the session projector turns into
 * rows: whoever listens learns of every change.
 */
import { join } from "node:path"
import { Context, Effect, Exit, Layer, Option, RcMap, Schema, Scope, Semaphore, Stream } from "effect"
import * as Database from "../foundation/database/Database.ts"
import { eq } from "../foundation/database/drizzle.ts"
import { SessionTable } from "../foundation/database/tables/session.ts"
import * as Global from "../foundation/environment/Global.ts"
import * as EventV2Bridge from "../foundation/event/EventV2Bridge.ts"
import type { MessageID } from "../foundation/identifier/MessageID.ts"
import type { PartID } from "../foundation/identifier/PartID.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"
import { containsPath } from "../foundation/instance/containsPath.ts"
import { type InstanceContext, InstanceRef } from "../foundation/instance/InstanceRef.ts"
import * as InstanceState from "../foundation/instance/InstanceState.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { serviceUse } from "../foundation/service/serviceUse.ts"
import type { FileDiff } from "../git/FileDiff.ts"
import * as BackgroundJob from "./BackgroundJob.ts"
import { cancelBackgroundJobs } from "./cancelBackgroundJobs.ts"
import { forkedMessages, withoutReverted } from "./forkedMessages.ts"
import * as MessageHistory from "./message/MessageHistory.ts"
import { newSession, placeIn } from "./newSession.ts"
import { NotFoundError } from "./NotFoundError.ts"
import type { Message, WithParts } from "./record/Message.ts"
import type { Part } from "./record/Part.ts"
import * as SessionEvent from "./record/sessionEvents.ts"
import type { SessionInfo } from "./record/SessionInfo.ts"
import type * as Input from "./sessionInputs.ts"
import { type GlobalListInput, listByProject, listGlobal, type ListInput } from "./sessionLists.ts"
import * as SessionProjector from "./SessionProjector.ts"
import { fromRow } from "./SessionRow.ts"
import { forkedTitle } from "./sessionTitle.ts"

export { getUsage } from "./getUsage.ts"
export { SessionInfo as Info } from "./record/SessionInfo.ts"
export * as Event from "./record/sessionEvents.ts"
export * from "./sessionInputs.ts"
export { EmptyTokens, fromRow, toRow } from "./SessionRow.ts"
export { childTitlePrefix, isDefaultTitle, parentTitlePrefix } from "./sessionTitle.ts"

/** The session does something already. */
export class BusyError extends Schema.TaggedError<BusyError>()("SessionBusyError", { sessionID: SessionID }) {}

/**
 * Names a message by the same fields as a part's place, only without the part: `removeMessage`
 * reads `sessionID` and `messageID` from it.
 */
type MessagePlace = Omit<MessageHistory.PartPlace, "partID">
/**
 * The chosen fields of a record together with the session they are meant for: `Of<"share">` holds
 * `share` and `sessionID`. What an undefined value does is up to each setter: it clears the share
 * and the workspace, yet leaves the summary as it was.
 */
type Of<Field extends keyof SessionInfo> = Pick<SessionInfo, Field> & { readonly sessionID: SessionID }

/** Changing a session that doesn't exist is a defect. */
export interface Interface {
  /** The sessions of the current project, the latest activity first. */
  readonly list: (input?: ListInput) => Effect.Effect<ReadonlyArray<SessionInfo>>
  /** The sessions of all projects, the latest activity first. */
  readonly listGlobal: (input?: GlobalListInput) => Effect.Effect<ReadonlyArray<Input.GlobalInfo>>
  /**
   * The new session takes its place from the instance in which the caller runs. Without input it
   * is made from an empty one.
   */
  readonly create: (input?: Input.CreateInput) => Effect.Effect<SessionInfo>
  /** Copies a conversation, or its beginning, into a new session. */
  readonly fork: (input: Input.ForkInput) => Effect.Effect<SessionInfo, NotFoundError>
  /**
   * Changes nothing but the time of the latest activity, which becomes now.
   */
  readonly touch: (id: SessionID) => Effect.Effect<void>
  readonly get: (id: SessionID) => Effect.Effect<SessionInfo, NotFoundError>
  /**
   * Doesn't count as activity: `time.updated` stays as it was. The same holds for `setArchived`,
   * while the other setters move that time.
   */
  readonly setTitle: (input: Input.SetTitleInput) => Effect.Effect<void>
  /** Without a time, the session is no longer archived. */
  readonly setArchived: (input: Input.SetArchivedInput) => Effect.Effect<void>
  /**
   * Replaces the metadata as a whole. Nothing of the old value is merged in, so a caller who wants
   * to add a key has to pass the others as well.
   */
  readonly setMetadata: (input: Input.SetMetadataInput) => Effect.Effect<void>
  /**
   * The caller's `time` becomes the time of the latest activity, where the other setters take the
   * present moment.
   */
  readonly setAgentModel: (input: Of<"agent" | "model"> & { readonly time: number }) => Effect.Effect<void>
  /**
   * Replaces the rules as a whole with a copy of the given list, so the record doesn't share the
   * caller's array.
   */
  readonly setPermission: (input: Input.SetPermissionInput) => Effect.Effect<void>
  /** What isn't given stays. */
  readonly setRevert: (input: Input.SetRevertInput) => Effect.Effect<void>
  /**
   * The way to drop a revert: `setRevert` takes an undefined one as "keep what is there".
   */
  readonly clearRevert: (id: SessionID) => Effect.Effect<void>
  /**
   * An undefined summary keeps the old one, but the call still counts as activity.
   */
  readonly setSummary: (input: Of<"summary">) => Effect.Effect<void>
  /**
   * Given fields are laid over the present share, and those that aren't given stay. An undefined
   * share removes all of it.
   */
  readonly setShare: (input: Of<"share">) => Effect.Effect<void>
  /** Without a workspace, the session works in its own directory: in the current one, if that lay elsewhere. */
  readonly setWorkspace: (input: Of<"workspaceID">) => Effect.Effect<void>
  /** This store keeps no differences: the list is empty. */
  readonly diff: (id: SessionID) => Effect.Effect<ReadonlyArray<FileDiff>>
  /** The oldest first; with a limit, the latest ones only. */
  readonly messages: (input: Input.MessagesInput) => Effect.Effect<ReadonlyArray<WithParts>, NotFoundError>
  /**
   * Only the sessions started directly by this one, not those that they started in turn. An
   * unknown parent gives an empty list rather than a failure.
   */
  readonly children: (parentID: SessionID) => Effect.Effect<ReadonlyArray<SessionInfo>>
  /** Removes the sessions that this one started, too. */
  readonly remove: (id: SessionID) => Effect.Effect<void, NotFoundError>
  readonly updateMessage: <M extends Message>(message: M) => Effect.Effect<M>
  /**
   * Gives back the ID it was called with. It doesn't look first whether there is such a message.
   */
  readonly removeMessage: (input: MessagePlace) => Effect.Effect<MessageID>
  readonly removePart: (input: MessageHistory.PartPlace) => Effect.Effect<PartID>
  /**
   * Gives back the caller's own object, whereas listeners get a copy of it.
   */
  readonly updatePart: <P extends Part>(part: P) => Effect.Effect<P>
  readonly getPart: (input: MessageHistory.PartPlace) => Effect.Effect<Part | undefined>
  /** Tells listeners how a part grows. Nothing is stored until the part is updated. */
  readonly updatePartDelta: (
    input: MessageHistory.PartPlace & { readonly field: string; readonly delta: string },
  ) => Effect.Effect<void>
  /** The latest message that fits. */
  readonly findMessage: (
    sessionID: SessionID,
    fits: (message: WithParts) => boolean,
  ) => Effect.Effect<WithParts | undefined, NotFoundError>
}

export class Service extends Context.Service<Service, Interface>()("@tessaret/Session") {}

/** Where the session's plan is written. */
export const plan = ({ slug, time }: Pick<SessionInfo, "slug" | "time">, instance: InstanceContext): string =>
  join(
    instance.project.vcs ? join(instance.worktree, ".tessaret") : Global.Path.data,
    "plans",
    `${time.created}-${slug}.md`,
  )

/**
 * Builds the store over one database connection and one map of locks. Methods that alter a
 * session's record go through `change` or `act`, which take turns per session. Messages and parts
 * are published directly, without waiting for such a turn. Turns are kept in memory, so they order
 * the callers of one built service.
 */
export const layer = Layer.effect(
  Service,
  Effect.gen(function* () {
    const database = yield* Database.Service
    const { db } = database
    const events = yield* EventV2Bridge.Service
    const jobs = yield* BackgroundJob.Service
    // Hands the database to the queries of `MessageHistory`, which ask for it as a service.
    // Without this the requirement would show up in the methods' types, and `Interface` allows
    // none.
    const read = Effect.provideService(Database.Service, database)
    // One semaphore with one permit for each session under change. An entry lives as long as some
    // scope refers to it and is dropped with the last one, so the map doesn't grow with the number
    // of sessions ever changed.
    const locks = yield* RcMap.make<SessionID, Semaphore.Semaphore, never, never>({ lookup: () => Semaphore.make(1) })

    const get: Interface["get"] = Effect.fn("Session.get")(function* (id) {
      // A failing database is a defect here, which leaves the missing session as the one failure
      // that callers have to handle.
      const [row] = yield* Effect.orDie(db.select().from(SessionTable).where(eq(SessionTable.id, id)))
      return row ? fromRow(row) : yield* new NotFoundError({ message: `Session not found: ${id}` })
    })

    /**
     * One change of a session at a time: each is laid over the record that the one before it left. The next one's turn
     * comes with the commit, for those who hear of this one may want to change the session too.
     */
    const change = (sessionID: SessionID, changed: (info: SessionInfo) => SessionInfo) =>
      Effect.acquireUseRelease(
        Scope.make(),
        Effect.fnUntraced(function* (turn) {
          // The reference belongs to `turn` and is taken before waiting for the permit. Those who
          // wait therefore keep the entry alive, and all of them share one semaphore. If it were
          // let go early, a later change could get a fresh semaphore and run at the same time.
          const lock = yield* Scope.provide(RcMap.get(locks, sessionID), turn)
          // Waits for the turn. The permit goes back when `turn` closes, which also happens if the
          // caller is interrupted or something below fails.
          yield* Scope.provide(Semaphore.takeScoped(lock, 1), turn)
          // Must be read after the permit is held, because the event carries the whole record. Say
          // one caller sets the title while another archives: if both read first, the second event
          // would bring back the old title.
          const info = changed(yield* Effect.orDie(get(sessionID)))
          // Closing the scope gives back the permit and the reference. The release step closes it
          // again, which does nothing after a commit, but frees the lock if publishing never got
          // that far.
          const commit = () => Scope.close(turn, Exit.void)
          yield* events.publish(SessionEvent.Updated, { sessionID, info }, { commit })
        }),
        Scope.close,
      )

    /** The same, as activity of the session. */
    const act = (sessionID: SessionID, changes: (info: SessionInfo) => Partial<SessionInfo>, time = Date.now()) =>
      change(sessionID, (info) => ({ ...info, ...changes(info), time: { ...info.time, updated: time } }))

    // Shared by `create` and `fork`. The record is complete before it is published, and the same
    // object is returned, so nothing has to be read back from the table.
    const createNext = Effect.fn("Session.createNext")(function* (input: Input.CreateInput) {
      const info = newSession(yield* InstanceState.context, yield* InstanceState.workspaceID, input)
      yield* Effect.logInfo("created", info)
      yield* events.publish(SessionEvent.Created, { sessionID: info.id, info })
      return info
    })

    // Serves new messages and changed ones alike: `fork` writes its copies with it. The result is
    // the message that was passed in, so the caller keeps its narrower type.
    const updateMessage: Interface["updateMessage"] = Effect.fn("Session.updateMessage")((message) =>
      Effect.as(events.publish(SessionEvent.MessageUpdated, { sessionID: message.sessionID, info: message }), message),
    )

    /** Listeners keep the part as it is now, whatever the caller does to it later. */
    const updatePart: Interface["updatePart"] = Effect.fn("Session.updatePart")((part) =>
      Effect.as(
        events.publish(SessionEvent.PartUpdated, {
          sessionID: part.sessionID,
          part: structuredClone<Part>(part),
          time: Date.now(),
        }),
        part,
      ),
    )

    // The history comes newest first and is turned round once collected: m3, m2, m1 becomes m1,
    // m2, m3. Reversing in place is fine, as the collected array belongs to this call.
    const messages: Interface["messages"] = Effect.fn("Session.messages")(function* ({ sessionID, limit }) {
      // A limit of 0 counts as none and leads to the whole history. With a real limit only one
      // page is read.
      if (limit) return (yield* read(MessageHistory.page({ sessionID, limit }))).items
      return (yield* read(Stream.runCollect(MessageHistory.newestFirst(sessionID)))).reverse()
    })

    // Looks by parent alone, whatever project or directory the children belong to. `remove` calls
    // it at each level to get through the whole tree.
    const children: Interface["children"] = Effect.fn("Session.children")((parentID) =>
      db
        .select()
        .from(SessionTable)
        .where(eq(SessionTable.parent_id, parentID))
        .pipe(
          Effect.map((rows) => rows.map(fromRow)),
          Effect.orDie,
        ),
    )

    // Goes depth first: if A started B and B started C, the deletions are published for C, B and
    // then A. A failure on the way leaves the parent in place, so the removal can be called again
    // and finds the remaining children.
    const remove: Interface["remove"] = Effect.fnUntraced(function* (sessionID) {
      // Comes first for two reasons: an unknown session fails before anything is touched, and the
      // deletion event needs the record, which is gone afterwards.
      const info = yield* get(sessionID)
      // Jobs are cancelled only if the caller runs within an instance. This happens before the
      // children go, and again for each child through the recursion.
      if (yield* InstanceRef) yield* cancelBackgroundJobs(jobs, sessionID)
      for (const child of yield* children(sessionID)) yield* remove(child.id)
      // Only describes the removal of the session's events. It runs when it is yielded, here
      // twice: with the commit and once more after publishing.
      const forget = events.remove(sessionID)
      // What was said goes with the session. An engine that ends right after that leaves no more than the event itself.
      const publish = events.publish(SessionEvent.Deleted, { sessionID, info }, { commit: () => forget })
      // The second `forget` clears the deletion event itself, which the one at the commit leaves
      // behind. An interruption must not fall between the two, or that event would stay.
      yield* Effect.uninterruptible(Effect.andThen(publish, forget))
    })

    return Service.of({
      list: Effect.fn("Session.list")(function* (input = {}) {
        const { project } = yield* InstanceState.context
        // The input is spread last, so its fields win over the defaults set before it.
        return yield* listByProject(db, { projectID: project.id, ...input })
      }),
      listGlobal: Effect.fn("Session.listGlobal")((input = {}) => listGlobal(db, input)),
      create: Effect.fn("Session.create")((input = {}) => createNext(input)),
      fork: Effect.fn("Session.fork")(function* ({ sessionID, messageID }) {
        // Reading the original first means that an unknown session fails before an empty copy has
        // been created.
        const { title, metadata, workspaceID, revert } = yield* get(sessionID)
        // The copy has to exist before its messages, which are made with its ID. Only these fields
        // are passed on: share, summary, permission and revert of the original aren't. The
        // metadata is cloned so that the two records share no nested objects.
        const copy = yield* createNext({
          title: forkedTitle(title),
          metadata: structuredClone(metadata),
          workspaceID,
        })
        // Takes the whole history, without a limit, and leaves out what the original has reverted.
        // As the copy gets no revert of its own, those messages would otherwise come back to life
        // in it.
        const current = withoutReverted(yield* messages({ sessionID }), revert)
        for (const { info, parts } of forkedMessages(current, copy.id, messageID)) {
          // Each message is published before its parts, so a listener never gets a part whose
          // message it hasn't heard of.
          yield* updateMessage(info)
          for (const part of parts) yield* updatePart(part)
        }
        // This is the record as it was created, not one read again after the messages were added.
        return copy
      }),
      touch: Effect.fn("Session.touch")((id) => act(id, () => ({}))),
      get,
      setTitle: Effect.fn("Session.setTitle")(({ sessionID, title }) =>
        change(sessionID, (info) => ({ ...info, title })),
      ),
      setArchived: Effect.fn("Session.setArchived")(({ sessionID, time }) =>
        change(sessionID, (info) => ({ ...info, time: { ...info.time, archived: time } })),
      ),
      setMetadata: Effect.fn("Session.setMetadata")(({ sessionID, metadata }) => act(sessionID, () => ({ metadata }))),
      setAgentModel: Effect.fn("Session.setAgentModel")(({ sessionID, agent, model, time }) =>
        act(sessionID, () => ({ agent, model }), time),
      ),
      setPermission: Effect.fn("Session.setPermission")(({ sessionID, permission }) =>
        act(sessionID, () => ({ permission: [...permission] })),
      ),
      setRevert: Effect.fn("Session.setRevert")(({ sessionID, revert, summary }) =>
        act(sessionID, (info) => ({ revert: revert ?? info.revert, summary: summary ?? info.summary })),
      ),
      clearRevert: Effect.fn("Session.clearRevert")((id) => act(id, () => ({ revert: undefined }))),
      setSummary: Effect.fn("Session.setSummary")(({ sessionID, summary }) =>
        act(sessionID, (info) => ({ summary: summary ?? info.summary })),
      ),
      setShare: Effect.fn("Session.setShare")(({ sessionID, share }) =>
        act(sessionID, (info) => ({ share: share && { ...info.share, ...share } })),
      ),
      setWorkspace: Effect.fn("Session.setWorkspace")(function* ({ sessionID, workspaceID }) {
        // Undefined outside an instance; the directory then stays as it is.
        const here = yield* InstanceRef
        yield* act(sessionID, ({ directory }) => {
          // All three must hold: no workspace, a current instance, and a directory outside it. A
          // session in `/work/copy` that leaves its workspace while the instance is at `/home/app`
          // moves there; one already in `/home/app/src` stays.
          const isElsewhere = workspaceID === undefined && here && !containsPath(directory, here)
          // `workspaceID` is listed even when undefined, so that it overwrites the old one.
          // Spreading false or undefined adds nothing, which keeps the place.
          return { workspaceID, ...(isElsewhere && placeIn(here)) }
        })
      }),
      diff: Effect.fn("Session.diff")(() => Effect.succeed([])),
      messages,
      children,
      remove,
      updateMessage,
      removeMessage: Effect.fn("Session.removeMessage")(({ sessionID, messageID }) =>
        Effect.as(events.publish(SessionEvent.MessageRemoved, { sessionID, messageID }), messageID),
      ),
      removePart: Effect.fn("Session.removePart")(({ sessionID, messageID, partID }) =>
        Effect.as(events.publish(SessionEvent.PartRemoved, { sessionID, messageID, partID }), partID),
      ),
      updatePart,
      getPart: Effect.fn("Session.getPart")(({ sessionID, messageID, partID }) =>
        read(MessageHistory.part({ sessionID, messageID, partID })),
      ),
      // A plain function instead of `Effect.fn`, so a delta opens no tracing span of its own.
      updatePartDelta: (delta) => Effect.asVoid(events.publish(SessionEvent.PartDelta, delta)),
      findMessage: Effect.fn("Session.findMessage")((sessionID, fits) =>
        MessageHistory.newestFirst(sessionID).pipe(
          Stream.filter(fits),
          Stream.runHead,
          Effect.map(Option.getOrUndefined),
          read,
        ),
      ),
    })
  }),
)

/**
 * The projector is listed although the layer never asks for it. Without it events would not become
 * rows, and `get` wouldn't find a session that was just created.
 */
export const node = makeGlobalNode({
  service: Service,
  layer,
  deps: [Database.node, SessionProjector.node, EventV2Bridge.node, BackgroundJob.node],
})

export const use = serviceUse(Service)
