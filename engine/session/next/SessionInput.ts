/**
 * Prompts wait in a table until the agent takes them up, so that none is lost with the engine. An event admits each, another
 * promotes it to a message of the conversation; the projections call `projectAdmitted` and `projectPrompted` while these
 * events are stored.
 */
import { Effect, Schema } from "effect"
import { and, asc, eq, isNull, lte } from "../../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../../foundation/database/QueryBuilder.ts"
import { SessionInputTable, SessionMessageTable } from "../../foundation/database/tables/session.ts"
import type * as EventV2 from "../../foundation/event/EventV2.ts"
import { optionalOmitted } from "../../foundation/event/optionalOmitted.ts"
import { SessionID } from "../../foundation/identifier/SessionID.ts"
import { Delivery } from "./Delivery.ts"
import { Prompt } from "./Prompt.ts"
import * as SessionEvent from "./SessionEvent.ts"
import * as SessionMessage from "./SessionMessage.ts"

const fields = {
  /** The message that the prompt becomes has the same. */
  id: SessionMessage.ID,
  sessionID: SessionID,
  prompt: Prompt,
  delivery: Delivery,
  /** Where the admission stands in the session's history. */
  admittedSeq: Schema.Int,
  timeCreated: Schema.Finite,
}

export const Admitted = Schema.Struct(fields).annotate({ identifier: "SessionInput.Admitted" })
export type Admitted = typeof Admitted.Type

/** Pending as long as it has no `promotedSeq`. */
export const Stored = Schema.Struct({ ...fields, promotedSeq: optionalOmitted(Schema.Int) })
export type Stored = typeof Stored.Type

/** The identifier belongs to another prompt, or to a message. Always a defect. */
export class LifecycleConflict extends Schema.TaggedError<LifecycleConflict>()("SessionInput.LifecycleConflict", {
  id: SessionMessage.ID,
}) {}

type Row = typeof SessionInputTable.$inferSelect
type Content = Pick<Admitted, "id" | "sessionID" | "prompt" | "delivery">

const decodePrompt = Schema.decodeUnknownEffect(Prompt)
const encodePrompt = Schema.encodeSync(Prompt)

const fromRow = Effect.fnUntraced(function* (row: Row) {
  return Stored.make({
    id: SessionMessage.ID.make(row.id),
    sessionID: SessionID.make(row.session_id),
    prompt: yield* decodePrompt(row.prompt),
    delivery: row.delivery as Delivery,
    admittedSeq: row.admitted_seq,
    timeCreated: row.time_created,
    ...(row.promoted_seq !== null && { promotedSeq: row.promoted_seq }),
  })
})

/** In whatever session it is. */
export const find = Effect.fn("SessionInput.find")(function* (db: QueryBuilder, id: SessionMessage.ID) {
  const [row] = yield* db.select().from(SessionInputTable).where(eq(SessionInputTable.id, id))
  return row && (yield* fromRow(row))
}, Effect.orDie)

const isSame = (one: Content, other: Content): boolean =>
  one.sessionID === other.sessionID && one.delivery === other.delivery && Prompt.equivalence(one.prompt, other.prompt)

/** Tells a request that comes again from one that only has the same identifier. */
export const equivalent = (
  admitted: Admitted,
  { messageID: id, ...expected }: Omit<Content, "id"> & { readonly messageID: SessionMessage.ID },
): boolean => admitted.id === id && isSame(admitted, { id, ...expected })

/** An identifier is admitted once. Whoever comes later gets what is stored. */
export const admit = Effect.fn("SessionInput.admit")(function* (
  db: QueryBuilder,
  events: EventV2.Interface,
  input: Content,
) {
  const { id, sessionID, prompt, delivery } = input
  const present = yield* find(db, id)
  if (present) return present
  const timeCreated = Date.now()
  const admission = Effect.gen(function* () {
    const event = { messageID: id, sessionID, timestamp: timeCreated, prompt, delivery }
    const { durable } = yield* events.publish(SessionEvent.PromptAdmitted, event)
    if (!durable) return yield* Effect.die(new Error("Prompt admission event is missing aggregate sequence"))
    return Admitted.make({ ...input, admittedSeq: durable.seq, timeCreated })
  })
  return yield* Effect.catchDefect(admission, (defect) =>
    Effect.filterOrElse(
      find(db, id),
      (winner) => winner !== undefined,
      () => Effect.die(defect),
    ),
  )
})

export const projectAdmitted = Effect.fn("SessionInput.projectAdmitted")(function* (db: QueryBuilder, input: Admitted) {
  const { id, prompt } = input
  const [message] = yield* db.select().from(SessionMessageTable).where(eq(SessionMessageTable.id, id)).limit(1)
  if (message) return yield* Effect.die(new LifecycleConflict({ id }))
  const inserted = yield* db
    .insert(SessionInputTable)
    .values({
      id,
      session_id: input.sessionID,
      prompt: encodePrompt(prompt),
      delivery: input.delivery,
      admitted_seq: input.admittedSeq,
      time_created: input.timeCreated,
    })
    .onConflictDoNothing()
    .returning({ id: SessionInputTable.id })
  if (inserted.length === 0) return yield* Effect.die(new LifecycleConflict({ id }))
}, Effect.orDie)

export const projectPrompted = Effect.fn("SessionInput.projectPrompted")(function* (
  db: QueryBuilder,
  input: Omit<Stored, "admittedSeq"> & { readonly promotedSeq: number },
) {
  const { id, sessionID, prompt, delivery, promotedSeq, timeCreated } = input
  const conflict = Effect.die(new LifecycleConflict({ id }))
  const [promoted] = yield* db
    .update(SessionInputTable)
    .set({ promoted_seq: promotedSeq })
    .where(
      and(
        eq(SessionInputTable.id, id),
        eq(SessionInputTable.session_id, sessionID),
        isNull(SessionInputTable.promoted_seq),
      ),
    )
    .returning()
  const present = promoted ? yield* fromRow(promoted) : yield* find(db, id)
  if (present) return isSame(present, input) && present.promotedSeq === promotedSeq ? undefined : yield* conflict
  // Another engine may send a conversation without its admissions.
  yield* db.insert(SessionInputTable).values({
    id,
    session_id: sessionID,
    prompt: encodePrompt(prompt),
    delivery,
    admitted_seq: promotedSeq,
    promoted_seq: promotedSeq,
    time_created: timeCreated,
  })
}, Effect.orDie)

const pendingIn = (sessionID: SessionID, delivery: Delivery) =>
  and(
    eq(SessionInputTable.session_id, sessionID),
    isNull(SessionInputTable.promoted_seq),
    eq(SessionInputTable.delivery, delivery),
  )

export const hasPending = Effect.fn("SessionInput.hasPending")(function* (
  db: QueryBuilder,
  sessionID: SessionID,
  delivery: Delivery,
) {
  const rows = yield* db
    .select({ id: SessionInputTable.id })
    .from(SessionInputTable)
    .where(pendingIn(sessionID, delivery))
    .limit(1)
  return rows.length > 0
}, Effect.orDie)

/** Passes over what somebody else has promoted meanwhile. */
const promote = Effect.fnUntraced(function* (db: QueryBuilder, events: EventV2.Interface, row: Row) {
  const { id: messageID, sessionID, prompt, delivery, timeCreated: timestamp } = yield* Effect.orDie(fromRow(row))
  yield* events.publish(SessionEvent.Prompted, { messageID, sessionID, timestamp, prompt, delivery }).pipe(
    Effect.catchDefect((defect) =>
      Effect.gen(function* () {
        const isPromoted = (yield* find(db, messageID))?.promotedSeq !== undefined
        if (!(defect instanceof LifecycleConflict && isPromoted)) return yield* Effect.die(defect)
      }),
    ),
  )
})

/** Makes messages of the rows, in their order, and gives their number. */
export const publish = Effect.fn("SessionInput.publish")(function* (
  db: QueryBuilder,
  events: EventV2.Interface,
  rows: ReadonlyArray<Row>,
) {
  yield* Effect.forEach(rows, (row) => promote(db, events, row), { discard: true })
  return rows.length
})

/** Those that were admitted up to `cutoff`, the oldest first. Gives their number. */
export const promoteSteers = Effect.fn("SessionInput.promoteSteers")(function* (
  db: QueryBuilder,
  events: EventV2.Interface,
  sessionID: SessionID,
  cutoff: number,
) {
  const rows = yield* Effect.orDie(
    db
      .select()
      .from(SessionInputTable)
      .where(and(pendingIn(sessionID, "steer"), lte(SessionInputTable.admitted_seq, cutoff)))
      .orderBy(asc(SessionInputTable.admitted_seq)),
  )
  return yield* publish(db, events, rows)
})

/** Whether there was one. */
export const promoteNextQueued = Effect.fn("SessionInput.promoteNextQueued")(function* (
  db: QueryBuilder,
  events: EventV2.Interface,
  sessionID: SessionID,
) {
  const rows = yield* Effect.orDie(
    db
      .select()
      .from(SessionInputTable)
      .where(pendingIn(sessionID, "queue"))
      .orderBy(asc(SessionInputTable.admitted_seq))
      .limit(1),
  )
  return (yield* publish(db, events, rows)) > 0
})
