import { projectEventSchema, type ProjectEvent } from "@vantelo/contracts/project"
import { DatabaseStore } from "./DatabaseStore.ts"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { recordTable } from "./recordTable.ts"

const eventTable = recordTable("project_events", projectEventSchema, {
  id: "id",
  project_id: "projectId",
  session_id: "sessionId",
  event_type: "eventType",
  stage: "stage",
  status: "status",
  payload_json: ["payload", "json"],
  created_at: "createdAt",
})

/** Adds an entry to a project's history, where nothing is ever changed or removed. */
export const appendProjectEvent = (database: ProductDatabase, event: ProjectEvent): void =>
  eventTable.insert(database, projectEventSchema.parse(event))

/** The history as the services see it. */
export class SqliteProjectEventRepository extends DatabaseStore {
  async append(event: ProjectEvent): Promise<void> {
    appendProjectEvent(this.database, event)
  }
}
