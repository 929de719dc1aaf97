/** The tasks that an agent works through in a session. Both generations of sessions keep them in one table. */
import { Effect, Schema } from "effect"
import type * as Database from "../foundation/database/Database.ts"
import { asc, eq } from "../foundation/database/drizzle.ts"
import { TodoTable } from "../foundation/database/tables/session.ts"
import * as Event from "../foundation/event/Event.ts"
import { SessionID } from "../foundation/identifier/SessionID.ts"

const { String } = Schema

/** The model reads the descriptions. Its words aren't checked. */
export const Todo = Schema.Struct({
  content: String.annotate({ description: "Brief description of the task" }),
  status: String.annotate({
    description: "Current status of the task: pending, in_progress, completed, cancelled",
  }),
  priority: String.annotate({ description: "Priority level of the task: high, medium, low" }),
}).annotate({ identifier: "Todo" })
export type Todo = typeof Todo.Type

export const Updated = Event.define({
  type: "todo.updated",
  schema: { sessionID: SessionID, todos: Schema.Array(Todo) },
})

export const Definitions = Event.inventory(Updated)

export interface UpdateInput {
  readonly sessionID: SessionID
  readonly todos: ReadonlyArray<Todo>
}

/** The operations of both services. */
export interface Interface {
  /** Takes the place of the whole list. */
  readonly update: (input: UpdateInput) => Effect.Effect<void>
  readonly get: (sessionID: SessionID) => Effect.Effect<ReadonlyArray<Todo>>
}

/** Whoever reads finds the old list or the new one, never a part of them. */
export const make = (
  { db }: Database.Interface,
  publish: (update: UpdateInput) => Effect.Effect<unknown>,
): Interface => ({
  update: ({ sessionID, todos }) =>
    db
      .transaction(
        (tx) =>
          Effect.gen(function* () {
            yield* tx.delete(TodoTable).where(eq(TodoTable.session_id, sessionID))
            const rows = todos.map(({ content, status, priority }, position) => ({
              session_id: sessionID,
              content,
              status,
              priority,
              position,
            }))
            if (rows.length > 0) yield* tx.insert(TodoTable).values(rows)
          }),
        { behavior: "immediate" },
      )
      .pipe(Effect.orDie, Effect.andThen(publish({ sessionID, todos }))),
  get: (sessionID) => {
    const { content, status, priority } = TodoTable
    return db
      .select({ content, status, priority })
      .from(TodoTable)
      .where(eq(TodoTable.session_id, sessionID))
      .orderBy(asc(TodoTable.position))
      .pipe(Effect.orDie)
  },
})
