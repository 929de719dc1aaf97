/**
 * For an engine that serves one workspace to another engine. That one keeps a copy of the sessions, and learns with each
 * answer how far the copy has to be before its client may see it.
 */
import { Effect } from "effect"
import { HttpServerRequest } from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import type * as Database from "../../foundation/database/Database.ts"
import { EventSequenceTable } from "../../foundation/database/tables/event.ts"

/** Sequence numbers by aggregate, as JSON. */
export const SYNC_FENCE_HEADER = "x-tessaret-sync-fence"

/** What another engine's answer says, if it says anything. */
export const fenceIn = (headers: Readonly<Record<string, string | undefined>>) => {
  try {
    const told: object = JSON.parse(headers[SYNC_FENCE_HEADER] ?? "null") ?? {}
    const sequences = Object.entries(told).filter((entry): entry is [string, number] => Number.isInteger(entry[1]))
    return sequences.length > 0 ? Object.fromEntries(sequences) : undefined
  } catch {
    return undefined
  }
}

const ignoredMethods = ["GET", "HEAD", "OPTIONS"]

const sequences = ({ db }: Database.Interface) =>
  Effect.map(
    Effect.orDie(db.select().from(EventSequenceTable)),
    (rows) => new Map(rows.map(({ aggregate_id, seq }) => [aggregate_id, seq])),
  )

export const fence =
  (database: Database.Interface) =>
  <E, R>(next: Effect.Effect<HttpServerResponse.HttpServerResponse, E, R>) =>
    Effect.gen(function* () {
      const { method } = yield* HttpServerRequest
      if (ignoredMethods.includes(method)) return yield* next
      const before = yield* sequences(database)
      const response = yield* next
      const advanced = [...(yield* sequences(database))].filter(([id, seq]) => before.get(id) !== seq)
      if (advanced.length === 0) return response
      return HttpServerResponse.setHeader(response, SYNC_FENCE_HEADER, JSON.stringify(Object.fromEntries(advanced)))
    })
