/** The messages of the newer generation in their table. Identifier and kind have columns of their own. */
import { Effect, Schema } from "effect"
import { and, desc, eq } from "../../foundation/database/drizzle.ts"
import type { QueryBuilder } from "../../foundation/database/QueryBuilder.ts"
import { SessionMessageTable } from "../../foundation/database/tables/session.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import type * as MessageUpdater from "./MessageUpdater.ts"
import * as SessionMessage from "./SessionMessage.ts"

type Row = Pick<typeof SessionMessageTable.$inferSelect, "id" | "type" | "data">

const decode = Schema.decodeUnknownEffect(SessionMessage.Message)
const encode = Schema.encodeSync(SessionMessage.Message)

export const fromRow = ({ id, type, data }: Row) => decode({ ...(data as object), id, type })

const toRow = (message: SessionMessage.Message) => {
  const { id, type, ...data } = encode(message)
  return { id, type, data, time_created: message.time.created }
}

/** Works inside the transaction that stores the event with this sequence number. */
export const adapterOf = (db: QueryBuilder, sessionID: SessionID, seq: number): MessageUpdater.Adapter => {
  const inSession = eq(SessionMessageTable.session_id, sessionID)
  const newest = (type: SessionMessage.Message["type"]) =>
    db
      .select()
      .from(SessionMessageTable)
      .where(and(inSession, eq(SessionMessageTable.type, type)))
      .orderBy(desc(SessionMessageTable.seq))

  // A step changes its message a dozen times, which is why these two are texts.
  const replace = (message: SessionMessage.Message) => {
    const { id, type, data, time_created } = toRow(message)
    return Effect.orDie(
      db.run(
        `UPDATE session_message SET type = ?, time_created = ?, time_updated = ?, data = ?
          WHERE id = ? AND session_id = ?`,
        [type, time_created, Date.now(), JSON.stringify(data), id, sessionID],
      ),
    )
  }
  const assistantRow = (id: SessionMessage.ID) =>
    db.get<{ readonly data: string }>(
      "SELECT data FROM session_message WHERE id = ? AND session_id = ? AND type = 'assistant'",
      [id, sessionID],
    )

  return {
    getCurrentAssistant: Effect.fnUntraced(function* () {
      const [row] = yield* newest("assistant").limit(1)
      const message = row && ((yield* fromRow(row)) as SessionMessage.Assistant)
      return message?.time.completed === undefined ? message : undefined
    }, Effect.orDie),
    getAssistant: Effect.fnUntraced(function* (id) {
      const row = yield* assistantRow(id)
      if (!row) return undefined
      return (yield* fromRow({ id, type: "assistant", data: JSON.parse(row.data) })) as SessionMessage.Assistant
    }, Effect.orDie),
    getCurrentShell: Effect.fnUntraced(function* (callID) {
      for (const row of yield* newest("shell")) {
        const shell = (yield* fromRow(row)) as SessionMessage.Shell
        if (shell.callID === callID) return shell
      }
      return undefined
    }, Effect.orDie),
    updateAssistant: replace,
    updateShell: replace,
    appendMessage: (message) =>
      Effect.orDie(
        Effect.asVoid(db.insert(SessionMessageTable).values({ ...toRow(message), session_id: sessionID, seq })),
      ),
  }
}
