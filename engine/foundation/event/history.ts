/** The stored events of an aggregate, read back. */
import { Effect, Schema } from "effect"
import { and, asc, eq, gt, inArray } from "../database/drizzle.ts"
import type { QueryBuilder } from "../database/QueryBuilder.ts"
import { EventSequenceTable, EventTable } from "../database/tables/event.ts"
import type { Definitions } from "./DurableEvents.ts"
import type * as Event from "./Event.ts"
import { invalid } from "./InvalidDurableEvent.ts"

type Row = typeof EventTable.$inferSelect

const encodedEnvelope = (
  { id, aggregate_id, seq, data }: Row,
  { type, durable: { version } }: Event.DurableDefinition,
) => ({
  id,
  type,
  durable: { aggregateID: aggregate_id, seq, version },
  data,
})

/** The definition that a stored event was written by. */
export const definitionOf = (definitions: Definitions, versionedType: string) => {
  const definition = definitions.get(versionedType)
  return definition ? Effect.succeed(definition) : invalid(versionedType, `Unknown durable event type ${versionedType}`)
}

/** A stored event as streams give it. */
export const eventIn = Effect.fnUntraced(function* (definitions: Definitions, row: Row) {
  const definition = yield* definitionOf(definitions, row.type)
  return (yield* Schema.decodeExit(definition)(encodedEnvelope(row, definition))) as Event.Committed
})

/** The sequence number of the last event, or -1. */
export const latestSequence = Effect.fn("EventV2.latestSequence")(function* (db: QueryBuilder, aggregateID: string) {
  const [row] = yield* db
    .select({ seq: EventSequenceTable.seq })
    .from(EventSequenceTable)
    .where(eq(EventSequenceTable.aggregate_id, aggregateID))
  return row?.seq ?? -1
}, Effect.orDie)

/** Every event after the sequence number `after`. */
export const eventsAfter = Effect.fnUntraced(function* (
  db: QueryBuilder,
  definitions: Definitions,
  aggregateID: string,
  after: number,
) {
  const rows = yield* db
    .select()
    .from(EventTable)
    .where(and(eq(EventTable.aggregate_id, aggregateID), gt(EventTable.seq, after)))
    .orderBy(asc(EventTable.seq))
  return yield* Effect.forEach(rows, (row) => eventIn(definitions, row))
}, Effect.orDie)

/** A page of the events that a manifest names; the others are left out. */
export const readAggregate = Effect.fn("EventV2.readAggregate")(function* <S extends Schema.Codec<any, any>>(
  db: QueryBuilder,
  {
    aggregateID,
    after = -1,
    limit,
    manifest,
  }: {
    readonly aggregateID: string
    readonly after?: number | undefined
    readonly limit: number
    readonly manifest: { readonly definitions: Definitions; readonly schema: S }
  },
) {
  const { definitions, schema } = manifest
  const rows = yield* db
    .select()
    .from(EventTable)
    .where(
      and(
        eq(EventTable.aggregate_id, aggregateID),
        gt(EventTable.seq, after),
        inArray(EventTable.type, [...definitions.keys()]),
      ),
    )
    .orderBy(asc(EventTable.seq))
    .limit(limit + 1)
  const events = yield* Effect.forEach(rows.slice(0, limit), (row) =>
    Effect.flatMap(definitionOf(definitions, row.type), (definition) =>
      Schema.decodeEffect(schema)(encodedEnvelope(row, definition)),
    ),
  )
  return { events, hasMore: rows.length > limit }
}, Effect.orDie)
