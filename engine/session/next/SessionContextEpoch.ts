/**
 * A session's system prompt stays the same from step to step, so that providers can keep what they have read of it. What
 * changes around the session is told in the conversation, until a compaction lets the prompt be written anew.
 */
import { Effect, Schema } from "effect"
import { eq } from "../../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../../foundation/database/QueryBuilder.ts"
import { SessionContextEpochTable } from "../../foundation/database/tables/session.ts"
import * as EventV2 from "../../foundation/event/EventV2.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import * as SessionEvent from "./SessionEvent.ts"
import * as SessionHistory from "./SessionHistory.ts"
import * as SessionMessage from "./SessionMessage.ts"
import * as SystemContext from "./SystemContext.ts"

export interface SystemState {
  readonly baseline: string
  /** The place in the session's history at which the baseline was written. */
  readonly baselineSeq: number
}

export class ContextSnapshotDecodeError extends Schema.TaggedError<ContextSnapshotDecodeError>()(
  "ContextSnapshotDecodeError",
  { sessionID: SessionID, details: Schema.String },
) {}

const ofSession = (sessionID: SessionID) => eq(SessionContextEpochTable.session_id, sessionID)

export const find = Effect.fn("SessionContextEpoch.find")(function* (db: QueryBuilder, sessionID: SessionID) {
  const [epoch] = yield* db.select().from(SessionContextEpochTable).where(ofSession(sessionID))
  return epoch
}, Effect.orDie)

export const exists = Effect.fn("SessionContextEpoch.exists")((db: QueryBuilder, sessionID: SessionID) =>
  Effect.map(find(db, sessionID), (epoch) => epoch !== undefined),
)

export const reset = Effect.fn("SessionContextEpoch.reset")((db: QueryBuilder, sessionID: SessionID) =>
  Effect.orDie(Effect.asVoid(db.delete(SessionContextEpochTable).where(ofSession(sessionID)))),
)

const create = Effect.fnUntraced(function* (
  db: QueryBuilder,
  context: SystemContext.SystemContext,
  sessionID: SessionID,
) {
  const { baseline, snapshot } = yield* SystemContext.initialize(context)
  const baselineSeq = yield* EventV2.latestSequence(db, sessionID)
  yield* Effect.orDie(
    db
      .insert(SessionContextEpochTable)
      .values({ session_id: sessionID, baseline, snapshot, baseline_seq: baselineSeq }),
  )
  return { baseline, baselineSeq } satisfies SystemState
})

/** Gives nothing when the session has an epoch already. */
export const initialize = Effect.fnUntraced(function* <E, R>(
  db: QueryBuilder,
  context: Effect.Effect<SystemContext.SystemContext, E, R>,
  sessionID: SessionID,
) {
  return (yield* exists(db, sessionID)) ? undefined : yield* create(db, yield* context, sessionID)
})

const set = Effect.fnUntraced(function* (
  db: QueryBuilder,
  sessionID: SessionID,
  values: Partial<typeof SessionContextEpochTable.$inferInsert>,
) {
  const updated = yield* db
    .update(SessionContextEpochTable)
    .set(values)
    .where(ofSession(sessionID))
    .returning({ seq: SessionContextEpochTable.baseline_seq })
  if (updated.length === 0) return yield* Effect.die(new Error("Context Epoch not found"))
}, Effect.orDie)

/** The system prompt for the coming step. */
export const prepare = Effect.fnUntraced(function* <E, R>(
  db: QueryBuilder,
  events: EventV2.Interface,
  context: Effect.Effect<SystemContext.SystemContext, E, R>,
  sessionID: SessionID,
) {
  const [sources, epoch, compaction] = yield* Effect.all(
    [context, find(db, sessionID), SessionHistory.latestCompaction(db, sessionID)],
    { concurrency: "unbounded" },
  )
  if (!epoch) return yield* create(db, sources, sessionID)
  const snapshot = yield* Effect.mapError(
    Schema.decodeUnknownEffect(SystemContext.Snapshot)(epoch.snapshot),
    ({ message }) => new ContextSnapshotDecodeError({ sessionID, details: message }),
  )
  const compactedAt = compaction && compaction.seq > epoch.baseline_seq ? compaction.seq : undefined
  const result = yield* compactedAt === undefined
    ? SystemContext.reconcile(sources, snapshot)
    : SystemContext.replace(sources)

  if (result._tag === "ReplacementReady") {
    const { generation } = result
    const baselineSeq = compactedAt ?? (yield* EventV2.latestSequence(db, sessionID))
    yield* set(db, sessionID, { ...generation, baseline_seq: baselineSeq })
    return { baseline: generation.baseline, baselineSeq } satisfies SystemState
  }
  if (result._tag === "Updated")
    yield* events.publish(
      SessionEvent.ContextUpdated,
      { sessionID, messageID: SessionMessage.ID.create(), timestamp: Date.now(), text: result.text },
      { commit: () => set(db, sessionID, { snapshot: result.snapshot }) },
    )
  return { baseline: epoch.baseline, baselineSeq: epoch.baseline_seq } satisfies SystemState
})
