/** A small subsystem that keeps its state the way the engine's own ones do: an event, and a table written from it. */
import { Effect, Schema } from "effect"
import * as Database from "../../database/Database.ts"
import { AbsolutePath } from "../../database/storedPath.ts"
import { ProjectTable } from "../../database/tables/project.ts"
import { SessionTable } from "../../database/tables/session.ts"
import * as Event from "../Event.ts"
import * as EventV2 from "../EventV2.ts"

export const TodoAdded = Event.define({
  type: "test.todo.added",
  durable: { aggregate: "sessionID", version: 1 },
  schema: { sessionID: Schema.String, content: Schema.String },
})

export const addSession = Effect.fnUntraced(function* (id: string) {
  const { db } = yield* Database.Service
  const project = { id: "global", worktree: AbsolutePath.make("/"), sandboxes: [] }
  yield* db.insert(ProjectTable).values(project).onConflictDoNothing()
  const session = { id, project_id: project.id, slug: "test", directory: "/", title: "Test", version: "1" }
  yield* db.insert(SessionTable).values(session).onConflictDoNothing()
})

const addTodo = `INSERT INTO todo (session_id, position, content, status, priority, time_created, time_updated)
  VALUES (?, ?, ?, 'open', 'low', ?, ?)`

/** Keeps every event of a session as an entry of its list. As for messages and their parts, the statement is a text. */
export const projectTodos = Effect.gen(function* () {
  const { db } = yield* Database.Service
  const events = yield* EventV2.Service
  yield* events.project(TodoAdded, ({ data, durable }) => {
    const now = Date.now()
    return db.run(addTodo, [data.sessionID, durable?.seq ?? -1, data.content, now, now])
  })
})
