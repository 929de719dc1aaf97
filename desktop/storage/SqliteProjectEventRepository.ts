import { projectEventSchema, type ProjectEvent } from "@vantelo/contracts/project"
import type { ProductDatabase } from "./ProductDatabase.ts"

const insert = `
  INSERT INTO project_events (id, project_id, session_id, event_type, stage, status, payload_json, created_at)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?)`

/** Adds an entry to a project's history, where nothing is ever changed or removed. */
export const appendProjectEvent = (database: ProductDatabase, input: ProjectEvent): void => {
  const event = projectEventSchema.parse(input)
  database
    .prepare(insert)
    .run(
      event.id,
      event.projectId,
      event.sessionId ?? null,
      event.eventType,
      event.stage ?? null,
      event.status ?? null,
      JSON.stringify(event.payload),
      event.createdAt,
    )
}

/** The history as the services see it. */
export class SqliteProjectEventRepository {
  readonly #database: ProductDatabase

  constructor(database: ProductDatabase) {
    this.#database = database
  }

  async append(event: ProjectEvent): Promise<void> {
    appendProjectEvent(this.#database, event)
  }
}
