/** Projects, and what belongs to one. */
import { absoluteArrayColumn, absoluteColumn, createdColumn, jsonColumn, Timestamps } from "../columns.ts"
import { integer, primaryKey, sqliteTable, text, uniqueIndex } from "../drizzle.ts"

export const ProjectTable = sqliteTable("project", {
  id: text().primaryKey(),
  worktree: absoluteColumn().notNull(),
  vcs: text(),
  name: text(),
  icon_url: text(),
  icon_url_override: text(),
  icon_color: text(),
  ...Timestamps,
  time_initialized: integer(),
  sandboxes: absoluteArrayColumn().notNull(),
  commands: jsonColumn(),
})

const projectID = () =>
  text()
    .notNull()
    .references(() => ProjectTable.id, { onDelete: "cascade" })

export const ProjectDirectoryTable = sqliteTable(
  "project_directory",
  {
    project_id: projectID(),
    directory: text().notNull(),
    type: text(),
    strategy: text(),
    time_created: createdColumn(),
  },
  (table) => [primaryKey({ columns: [table.project_id, table.directory] })],
)

export const WorkspaceTable = sqliteTable("workspace", {
  id: text().primaryKey(),
  type: text().notNull(),
  name: text().notNull().default(""),
  branch: text(),
  directory: text(),
  extra: jsonColumn(),
  project_id: projectID(),
  time_used: createdColumn(),
})

/** What the user allowed for good in a project. */
export const PermissionTable = sqliteTable(
  "permission",
  {
    id: text().primaryKey(),
    project_id: projectID(),
    action: text().notNull(),
    resource: text().notNull(),
    ...Timestamps,
  },
  (table) => [uniqueIndex("permission_project_action_resource_idx").on(table.project_id, table.action, table.resource)],
)
