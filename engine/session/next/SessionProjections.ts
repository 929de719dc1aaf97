/** Writes the events of the newer generation into its tables, in the transaction that stores them. */
import { Effect, Schema } from "effect"
import { and, eq, gt, or } from "../../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../../foundation/database/QueryBuilder.ts"
import { SessionInputTable, SessionMessageTable, SessionTable } from "../../foundation/database/tables/session.ts"
import type * as Event from "../../foundation/event/Event.ts"
import type * as EventV2 from "../../foundation/event/EventV2.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as ModelV2 from "../../provider/ModelV2.ts"
import * as MessageUpdater from "./MessageUpdater.ts"
import * as SessionEvent from "./SessionEvent.ts"
import * as SessionInput from "./SessionInput.ts"
import * as SessionContextEpoch from "./SessionContextEpoch.ts"
import { RevertState } from "./SessionSchema.ts"
import * as storedMessages from "./storedMessages.ts"

/** Sessions can be deleted while their agent is still at work. */
export class SessionGone extends Schema.TaggedError<SessionGone>()("Session.Gone", { sessionID: Schema.String }) {
  override get message() {
    return `Session not found: ${this.sessionID}`
  }
}

const encodeModel = Schema.encodeSync(ModelV2.Ref)
const encodeRevert = Schema.encodeSync(RevertState)

const sequenceOf = ({ durable }: Event.Envelope) =>
  durable ? Effect.succeed(durable.seq) : Effect.die(new Error("Durable Session event is missing aggregate sequence"))

export const register = Effect.fnUntraced(function* (db: QueryBuilder, events: EventV2.Interface) {
  const set = (sessionID: SessionID, values: Partial<typeof SessionTable.$inferInsert>) =>
    db.update(SessionTable).set(values).where(eq(SessionTable.id, sessionID))

  /** The next step describes the surroundings anew. */
  const resetEpoch = (sessionID: SessionID) => SessionContextEpoch.reset(db, sessionID)

  const updateMessages = (event: SessionEvent.Durable) =>
    Effect.flatMap(sequenceOf(event), (seq) =>
      MessageUpdater.update(storedMessages.adapterOf(db, event.data.sessionID, seq), event),
    )

  // An event of a deleted session would bring its history back.
  for (const definition of SessionEvent.DurableDefinitions)
    yield* events.project(definition, ({ data: { sessionID } }) =>
      Effect.flatMap(db.get("SELECT 1 FROM session WHERE id = ?", [sessionID]), (session) =>
        session ? Effect.void : Effect.die(new SessionGone({ sessionID })),
      ),
    )

  yield* events.project(SessionEvent.Moved, ({ data: { sessionID, timestamp, location, subdirectory } }) =>
    Effect.andThen(
      set(sessionID, {
        directory: location.directory,
        workspace_id: location.workspaceID ?? null,
        time_updated: timestamp,
        ...(subdirectory !== undefined && { path: subdirectory }),
      }),
      resetEpoch(sessionID),
    ),
  )
  yield* events.project(SessionEvent.AgentSwitched, ({ data: { sessionID, agent, timestamp } }) =>
    set(sessionID, { agent, time_updated: timestamp }),
  )
  yield* events.project(SessionEvent.ModelSwitched, ({ data: { sessionID, model, timestamp } }) =>
    set(sessionID, { model: encodeModel(model), time_updated: timestamp }),
  )

  yield* events.project(
    SessionEvent.PromptAdmitted,
    Effect.fnUntraced(function* (event) {
      const admittedSeq = yield* sequenceOf(event)
      const { messageID: id, timestamp: timeCreated, sessionID, prompt, delivery } = event.data
      yield* SessionInput.projectAdmitted(db, { id, sessionID, prompt, delivery, admittedSeq, timeCreated })
    }),
  )
  yield* events.project(
    SessionEvent.Prompted,
    Effect.fnUntraced(function* (event) {
      const promotedSeq = yield* sequenceOf(event)
      const { messageID: id, timestamp: timeCreated, sessionID, prompt, delivery } = event.data
      yield* SessionInput.projectPrompted(db, { id, sessionID, prompt, delivery, promotedSeq, timeCreated })
    }),
  )

  for (const definition of [
    SessionEvent.AgentSwitched,
    SessionEvent.ModelSwitched,
    SessionEvent.Prompted,
    SessionEvent.ContextUpdated,
    SessionEvent.Synthetic,
    SessionEvent.Shell.Started,
    SessionEvent.Shell.Ended,
    SessionEvent.Step.Started,
    SessionEvent.Step.Ended,
    SessionEvent.Step.Failed,
    SessionEvent.Text.Started,
    SessionEvent.Text.Ended,
    SessionEvent.Tool.Input.Started,
    SessionEvent.Tool.Input.Ended,
    SessionEvent.Tool.Called,
    SessionEvent.Tool.Progress,
    SessionEvent.Tool.Success,
    SessionEvent.Tool.Failed,
    SessionEvent.Reasoning.Started,
    SessionEvent.Reasoning.Ended,
    SessionEvent.Compaction.Ended,
  ])
    yield* events.project<Event.DurableDefinition>(definition, (event) => updateMessages(event as SessionEvent.Durable))

  yield* events.project(SessionEvent.RevertEvent.Staged, ({ data: { sessionID, revert, timestamp } }) =>
    set(sessionID, { revert: encodeRevert(revert), time_updated: timestamp }),
  )
  yield* events.project(SessionEvent.RevertEvent.Cleared, ({ data: { sessionID, timestamp } }) =>
    set(sessionID, { revert: null, time_updated: timestamp }),
  )
  yield* events.project(
    SessionEvent.RevertEvent.Committed,
    Effect.fnUntraced(function* ({ data: { sessionID, messageID, timestamp } }) {
      const [boundary] = yield* db
        .select({ seq: SessionMessageTable.seq })
        .from(SessionMessageTable)
        .where(and(eq(SessionMessageTable.id, messageID), eq(SessionMessageTable.session_id, sessionID)))
      if (!boundary) return yield* Effect.die(new Error(`Revert boundary message not found: ${messageID}`))
      const { seq } = boundary
      yield* db
        .delete(SessionMessageTable)
        .where(and(eq(SessionMessageTable.session_id, sessionID), gt(SessionMessageTable.seq, seq)))
      yield* db
        .delete(SessionInputTable)
        .where(
          and(
            eq(SessionInputTable.session_id, sessionID),
            or(gt(SessionInputTable.admitted_seq, seq), gt(SessionInputTable.promoted_seq, seq)),
          ),
        )
      yield* set(sessionID, { revert: null, time_updated: timestamp })
      yield* resetEpoch(sessionID)
    }),
  )
})
