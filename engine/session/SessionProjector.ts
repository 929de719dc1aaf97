/**
 * Writes what happens to sessions into their tables, in the transaction that stores the event. Nothing else changes those
 * rows.
 */
import { Effect, Layer, Struct } from "effect"
import * as Database from "../foundation/database/Database.ts"
import { and, eq } from "../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../foundation/database/QueryBuilder.ts"
import { WorkspaceTable } from "../foundation/database/tables/project.ts"
import { MessageTable, PartTable, SessionTable } from "../foundation/database/tables/session.ts"
import * as EventV2 from "../foundation/event/EventV2.ts"
import { makeGlobalNode } from "../foundation/service/Node.ts"
import { generationOf } from "./generation.ts"
import * as SessionProjections from "./next/SessionProjections.ts"
import type { StepFinishPart } from "./record/Part.ts"
import * as SessionEvent from "./record/sessionEvents.ts"
import type { SessionInfo } from "./record/SessionInfo.ts"
import * as SessionRow from "./SessionRow.ts"

/** A session of that identifier exists. */
export class SessionAlreadyProjected extends Error {}

/** The identifier belongs to another session, or to another message. */
export class ForeignRecord extends Error {}

/** Fails the event when the row isn't where the event says. */
const inPlace = Effect.fnUntraced(function* (db: QueryBuilder, statement: string, parameters: ReadonlyArray<unknown>) {
  const rows = yield* db.all(`${statement} RETURNING id`, parameters)
  if (rows.length === 0) return yield* Effect.die(new ForeignRecord(`The identifier is taken: ${parameters[0]}`))
})

/** Columns of fields that a record can lack. */
const withoutValues = {
  workspace_id: null,
  parent_id: null,
  path: null,
  share_url: null,
  summary_additions: null,
  summary_deletions: null,
  summary_files: null,
  summary_diffs: null,
  metadata: null,
  permission: null,
  agent: null,
  model: null,
  time_compacting: null,
  time_archived: null,
}

const rowOf = (info: SessionInfo): SessionRow.Values => ({ ...withoutValues, ...SessionRow.toRow(info) })

/**
 * Only the parts tell what a session has used: whoever changes its title read the record earlier, and would undo what was
 * added since.
 */
const used = [
  "cost",
  "tokens_input",
  "tokens_output",
  "tokens_reasoning",
  "tokens_cache_read",
  "tokens_cache_write",
] as const

type Usage = Pick<StepFinishPart, "cost" | "tokens">

/** Where the newer generation is at work, its own events say this. Whoever changes the title knows an older state of it. */
const ofNextGeneration = ["revert", "agent", "model", "directory", "path", "workspace_id"] as const

/** Adds to what the session has used, or takes away from it. That is no activity of the session. */
const applyUsage = (db: QueryBuilder, sessionID: string, { cost, tokens }: Usage, sign: 1 | -1) => {
  const { input, output, reasoning, cache } = tokens
  const amounts = [cost, input, output, reasoning, cache.read, cache.write].map((amount) => sign * amount)
  return db.run(
    `UPDATE session SET cost = cost + ?, tokens_input = tokens_input + ?, tokens_output = tokens_output + ?,
      tokens_reasoning = tokens_reasoning + ?, tokens_cache_read = tokens_cache_read + ?,
      tokens_cache_write = tokens_cache_write + ? WHERE id = ?`,
    [...amounts, sessionID],
  )
}

/** Only the end of a step tells what it used. Damaged parts tell nothing, and go like all others. */
const usedByParts =
  "SELECT session_id, data FROM part WHERE CASE WHEN json_valid(data) THEN data ->> 'type' END = 'step-finish'"

/** Before the parts that meet the condition are removed or replaced. */
const takeBackUsage = Effect.fnUntraced(function* (
  db: QueryBuilder,
  condition: string,
  parameters: ReadonlyArray<string>,
) {
  const rows = yield* db.all<{ readonly session_id: string; readonly data: string }>(
    `${usedByParts} AND ${condition}`,
    parameters,
  )
  for (const { session_id, data } of rows) yield* applyUsage(db, session_id, JSON.parse(data), -1)
})

export const layer = Layer.effectDiscard(
  Effect.gen(function* () {
    const { db } = yield* Database.Service
    const events = yield* EventV2.Service

    yield* events.project(
      SessionEvent.Created,
      Effect.fnUntraced(function* ({ data: { info } }) {
        const inserted = yield* db
          .insert(SessionTable)
          .values(rowOf(info))
          .onConflictDoNothing()
          .returning({ id: SessionTable.id })
        if (inserted.length === 0) return yield* Effect.die(new SessionAlreadyProjected())
        if (info.workspaceID)
          yield* db.update(WorkspaceTable).set({ time_used: Date.now() }).where(eq(WorkspaceTable.id, info.workspaceID))
      }),
    )

    yield* events.project(
      SessionEvent.Updated,
      Effect.fnUntraced(function* ({ data: { sessionID, info } }) {
        const isNext = (yield* generationOf(db, sessionID)) === "next"
        const changed = Struct.omit(rowOf(info), used)
        yield* db
          .update(SessionTable)
          .set(isNext ? Struct.omit(changed, ofNextGeneration) : changed)
          .where(eq(SessionTable.id, sessionID))
      }),
    )

    yield* events.project(SessionEvent.Deleted, ({ data: { sessionID } }) =>
      db.delete(SessionTable).where(eq(SessionTable.id, sessionID)),
    )

    yield* events.project(SessionEvent.MessageUpdated, ({ data }) => {
      const { id, sessionID, ...message } = data.info
      return inPlace(
        db,
        `INSERT INTO message (id, session_id, time_created, time_updated, data) VALUES (?, ?, ?, ?, ?)
          ON CONFLICT (id) DO UPDATE SET data = excluded.data, time_updated = excluded.time_updated
          WHERE session_id = excluded.session_id`,
        [id, sessionID, message.time.created, Date.now(), JSON.stringify(message)],
      )
    })

    yield* events.project(
      SessionEvent.MessageRemoved,
      Effect.fnUntraced(function* ({ data: { sessionID, messageID } }) {
        yield* takeBackUsage(db, "message_id = ? AND session_id = ?", [messageID, sessionID])
        yield* db
          .delete(MessageTable)
          .where(and(eq(MessageTable.id, messageID), eq(MessageTable.session_id, sessionID)))
      }),
    )

    yield* events.project(
      SessionEvent.PartRemoved,
      Effect.fnUntraced(function* ({ data: { sessionID, partID } }) {
        yield* takeBackUsage(db, "id = ? AND session_id = ?", [partID, sessionID])
        yield* db.delete(PartTable).where(and(eq(PartTable.id, partID), eq(PartTable.session_id, sessionID)))
      }),
    )

    yield* events.project(
      SessionEvent.PartUpdated,
      Effect.fnUntraced(function* ({ data: { part, time } }) {
        const { id, sessionID, messageID, ...content } = part
        yield* takeBackUsage(db, "id = ?", [id])
        yield* inPlace(
          db,
          `INSERT INTO part (id, message_id, session_id, time_created, time_updated, data) VALUES (?, ?, ?, ?, ?, ?)
            ON CONFLICT (id) DO UPDATE SET data = excluded.data, time_updated = excluded.time_updated
            WHERE message_id = excluded.message_id AND session_id = excluded.session_id`,
          [id, messageID, sessionID, time, Date.now(), JSON.stringify(content)],
        )
        if (part.type === "step-finish") yield* applyUsage(db, sessionID, part, 1)
      }),
    )

    yield* SessionProjections.register(db, events)
  }),
)

export const node = makeGlobalNode({ name: "session-projector", layer, deps: [EventV2.node, Database.node] })
