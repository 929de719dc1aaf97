/** Reads the messages of a session, a page at a time. */
import { Effect, Option, Stream } from "effect"
import * as Database from "../../foundation/database/Database.ts"
import type { MessageID } from "../../foundation/identifier/MessageID.ts"
import type { PartID } from "../../foundation/identifier/PartID.ts"
import type { SessionID } from "../../foundation/identifier/SessionID.ts"
import { NotFoundError } from "../NotFoundError.ts"
import type { Message, WithParts } from "../record/Message.ts"
import type { Part } from "../record/Part.ts"
import * as MessageCursor from "./MessageCursor.ts"

export interface Page {
  /** The oldest first. */
  readonly items: ReadonlyArray<WithParts>
  /** Whether older messages remain. */
  readonly more: boolean
  /** Where they begin, for `before`. */
  readonly cursor?: string
}

interface MessageRow {
  readonly id: string
  readonly session_id: string
  readonly time_created: number
  readonly data: string
}

interface PartRow {
  readonly id: string
  readonly message_id: string
  readonly session_id: string
  readonly data: string
}

const messageOf = ({ id, session_id, data }: MessageRow): Message | undefined => {
  const message = JSON.parse(data)
  return message?.role && message.time ? { ...message, id, sessionID: session_id } : undefined
}

const partOf = ({ id, message_id, session_id, data }: PartRow): Part | undefined => {
  const part = JSON.parse(data)
  return part?.type ? { ...part, id, sessionID: session_id, messageID: message_id } : undefined
}

const unlessDamaged = <Row, A>(row: Row, read: (row: Row) => A | undefined): A | undefined => {
  try {
    return read(row)
  } catch {
    return undefined
  }
}

/** What is damaged is left out: it would make the whole conversation unreadable. */
const readable = Effect.fnUntraced(function* <Row extends { readonly id: string }, A>(
  rows: ReadonlyArray<Row>,
  read: (row: Row) => A | undefined,
) {
  const records = rows.map((row) => unlessDamaged(row, read))
  const damaged = rows.filter((_, index) => records[index] === undefined)
  if (damaged.length > 0) yield* Effect.logWarning("damaged records are left out", { ids: damaged.map(({ id }) => id) })
  return records.filter((record) => record !== undefined)
})

/** The list travels as one parameter, for SQLite limits their number. */
const partsOf = (messageIDs: ReadonlyArray<string>) =>
  Database.Service.use(({ db }) =>
    db.all<PartRow>(
      `SELECT id, message_id, session_id, data FROM part WHERE message_id IN (SELECT value FROM json_each(?))
        ORDER BY message_id, id`,
      [JSON.stringify(messageIDs)],
    ),
  ).pipe(
    Effect.flatMap((rows) => readable(rows, partOf)),
    Effect.orDie,
  )

const withParts = Effect.fnUntraced(function* (rows: ReadonlyArray<MessageRow>) {
  if (rows.length === 0) return []
  const parts = Map.groupBy(yield* partsOf(rows.map(({ id }) => id)), (part): string => part.messageID)
  const messages = yield* readable(rows, messageOf)
  return messages.map((info): WithParts => ({ info, parts: parts.get(info.id) ?? [] }))
})

/** The parts of one message, in their order. */
export const parts = (messageID: MessageID) => partsOf([messageID])

/** When a part of the message was last written. */
export const lastWrite = Effect.fnUntraced(function* (messageID: MessageID) {
  const { db } = yield* Database.Service
  const row = yield* db.get<{ readonly time: number | null }>(
    "SELECT max(time_updated) AS time FROM part WHERE message_id = ?",
    [messageID],
  )
  return row?.time ?? 0
}, Effect.orDie)

export interface PartPlace {
  readonly sessionID: SessionID
  readonly messageID: MessageID
  readonly partID: PartID
}

/** Nothing unless the part is in that place. */
export const part = ({ sessionID, messageID, partID }: PartPlace) =>
  Database.Service.use(({ db }) =>
    db.get<PartRow>(
      "SELECT id, message_id, session_id, data FROM part WHERE id = ? AND message_id = ? AND session_id = ?",
      [partID, messageID, sessionID],
    ),
  ).pipe(
    Effect.map((row) => row && unlessDamaged(row, partOf)),
    Effect.orDie,
  )

const columns = "SELECT id, session_id, time_created, data FROM message"

export const get = Effect.fn("MessageV2.get")(function* (input: {
  readonly sessionID: SessionID
  readonly messageID: MessageID
}) {
  const { db } = yield* Database.Service
  const row = yield* Effect.orDie(
    db.get<MessageRow>(`${columns} WHERE id = ? AND session_id = ?`, [input.messageID, input.sessionID]),
  )
  const info = row && unlessDamaged(row, messageOf)
  if (!info) return yield* new NotFoundError({ message: `Message not found: ${input.messageID}` })
  return { info, parts: yield* parts(input.messageID) }
})

/** Which messages and sessions these identifiers belong to already. */
export const ownersOf = Effect.fnUntraced(function* (ids: {
  readonly messageID: MessageID
  readonly partIDs: ReadonlyArray<PartID>
}) {
  const { db } = yield* Database.Service
  return yield* db.all<{ readonly message_id: MessageID; readonly session_id: SessionID }>(
    `SELECT id AS message_id, session_id FROM message WHERE id = ? UNION
      SELECT message_id, session_id FROM part WHERE id IN (SELECT value FROM json_each(?))`,
    [ids.messageID, JSON.stringify(ids.partIDs)],
  )
}, Effect.orDie)

/** Later than every message. */
const end: MessageCursor.Mark = { id: "" as MessageID, time: Infinity }

export interface PageInput {
  readonly sessionID: SessionID
  readonly limit: number
  /** The cursor of a page. One that can't be read is a defect. */
  readonly before?: string | undefined
}

/** The latest messages, or the latest before a cursor. */
export const page = Effect.fn("MessageV2.page")(function* ({ sessionID, limit, before }: PageInput) {
  const { db } = yield* Database.Service
  const { id, time } = before === undefined ? end : MessageCursor.decode(before)
  const rows = yield* Effect.orDie(
    db.all<MessageRow>(
      `${columns} WHERE session_id = ? AND (time_created, id) < (?, ?) ORDER BY time_created DESC, id DESC LIMIT ?`,
      [sessionID, time, id, limit + 1],
    ),
  )
  if (rows.length === 0) {
    const session = yield* Effect.orDie(db.get("SELECT 1 FROM session WHERE id = ?", [sessionID]))
    if (!session) return yield* new NotFoundError({ message: `Session not found: ${sessionID}` })
  }
  const kept = rows.slice(0, limit)
  const items = (yield* withParts(kept)).toReversed()
  const more = rows.length > limit
  const oldest = more ? kept.at(-1) : undefined
  const cursor = oldest && MessageCursor.encode({ id: oldest.id as MessageID, time: oldest.time_created })
  const result: Page = { items, more, ...(cursor !== undefined && { cursor }) }
  return result
})

/** The latest message first. Reads no further than its consumer goes. */
export const newestFirst = (sessionID: SessionID) =>
  Stream.paginate(undefined, (before: string | undefined) =>
    Effect.map(page({ sessionID, limit: 50, before }), ({ items, cursor }) => [
      items.toReversed(),
      Option.fromUndefinedOr(cursor),
    ]),
  )

/** Every message of the session, the latest first. A missing session has none. */
export const stream = (sessionID: SessionID) =>
  newestFirst(sessionID).pipe(
    Stream.catchTag("NotFoundError", () => Stream.empty),
    Stream.runCollect,
  )
