import { projectSnapshotSchema, type ProjectSnapshot } from "@vantelo/contracts/project"
import { DatabaseStore } from "./DatabaseStore.ts"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { recordTable } from "./recordTable.ts"
import { saveRow } from "./rows.ts"

const projectTable = recordTable("projects", projectSnapshotSchema, {
  schema_version: "schemaVersion",
  id: "id",
  name: "name",
  workflow_type: "workflowType",
  status: "status",
  status_revision: "statusRevision",
  session_id: "sessionId",
  project_path: "projectPath",
  canvas_format: "canvasFormat",
  language: "language",
  page_count: "pageCount",
  model_provider: "modelProvider",
  model_id: "modelId",
  daz_urezid_version: "dazUrezidVersion",
  template_json: ["template", "json"],
  latest_export_id: "latestExportId",
  failure_json: ["failure", "json"],
  created_at: "createdAt",
  updated_at: "updatedAt",
  archived_at: "archivedAt",
  deleted_at: "deletedAt",
})

/** All that a save writes, in this order. */
export const PROJECT_COLUMNS = projectTable.columnNames

// Inside a transaction everything is synchronous, so the repository's work is also offered in that form.

/** Creates the project's row or replaces all of it. Whether that is allowed is for the caller to check. */
export const saveProject = (database: ProductDatabase, snapshot: ProjectSnapshot): void =>
  saveRow(database, "projects", projectTable.rowOf(projectSnapshotSchema.parse(snapshot)))

/** Finds deleted projects too. */
export const findProject = (database: ProductDatabase, id: string): ProjectSnapshot | undefined => {
  const row = database.prepare("SELECT * FROM projects WHERE id = ?").get(id)
  return row && projectTable.fromRow(row)
}

/** The projects that aren't deleted, the latest change first. */
export const listProjects = (database: ProductDatabase): ProjectSnapshot[] =>
  database
    .prepare("SELECT * FROM projects WHERE deleted_at IS NULL ORDER BY updated_at DESC, id")
    .all()
    .map(projectTable.fromRow)

/** The projects table as the services see it. */
export class SqliteProjectRepository extends DatabaseStore {
  async save(snapshot: ProjectSnapshot): Promise<void> {
    saveProject(this.database, snapshot)
  }

  async findById(id: string): Promise<ProjectSnapshot | undefined> {
    return findProject(this.database, id)
  }

  async list(): Promise<ProjectSnapshot[]> {
    return listProjects(this.database)
  }
}
