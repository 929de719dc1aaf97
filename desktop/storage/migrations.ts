/*
 * Leads a database from the version in its `user_version` to the current schema. A new file takes
 * one step from 0 to the newest version, an older one several. The list is gone through once, so a
 * step must stand after those that lead to its starting version. Each step changes the tables and
 * the number in one transaction.
 */
import type { ProductDatabase } from "./ProductDatabase.ts"
import { CALIBRATION_SCHEMA } from "./schema/calibrationTables.ts"
import { AI_EDIT_TABLES, OUTLINE_TABLES, PROJECT_SCHEMA, QUALITY_TABLES } from "./schema/projectTables.ts"
import { USER_TEMPLATE_SCHEMA } from "./schema/userTemplateTables.ts"
import { refuseNewerSchema, storedSchemaVersion, VANTELO_SCHEMA_VERSION } from "./schema/schemaVersion.ts"
import { WORKFLOW_SCHEMA } from "./schema/workflowTables.ts"
import { transaction } from "./transaction.ts"

/** The same statements, for a database that may already hold some of the tables and indexes. */
const ifMissing = (schema: string) => schema.replace(/^CREATE (?:TABLE|(?:UNIQUE )?INDEX)/gm, "$& IF NOT EXISTS")

const initialSchema = ifMissing([PROJECT_SCHEMA, WORKFLOW_SCHEMA, CALIBRATION_SCHEMA, USER_TEMPLATE_SCHEMA].join("\n"))

interface Migration {
  readonly from: number
  readonly to: number
  readonly change: string | ((database: ProductDatabase) => void)
}

/**
 * A database at 9 goes to 10 and from there to 12. One at 11 needs nothing but the new number.
 */
const migrations: readonly Migration[] = [
  { from: 0, to: VANTELO_SCHEMA_VERSION, change: initialSchema },
  {
    from: 1,
    to: 2,
    change: `
      ALTER TABLE exports ADD COLUMN source_digest TEXT;
      ALTER TABLE exports ADD COLUMN daz_urezid_version TEXT;`,
  },
  { from: 2, to: 3, change: OUTLINE_TABLES },
  {
    from: 3,
    to: 4,
    change: `
      ALTER TABLE slide_revisions ADD COLUMN project_revision INTEGER;
      ALTER TABLE slide_revisions ADD COLUMN version INTEGER;
      ALTER TABLE slide_revisions ADD COLUMN before_digest TEXT;
      ALTER TABLE slide_revisions ADD COLUMN after_digest TEXT;
      CREATE UNIQUE INDEX idx_slide_revisions_version ON slide_revisions (project_id, slide_id, version);`,
  },
  { from: 4, to: 5, change: QUALITY_TABLES },
  { from: 5, to: 6, change: "ALTER TABLE sources ADD COLUMN failure_code TEXT" },
  { from: 6, to: 7, change: AI_EDIT_TABLES },
  { from: 7, to: 8, change: ifMissing(WORKFLOW_SCHEMA) },
  { from: 8, to: 9, change: ifMissing(CALIBRATION_SCHEMA) },
  {
    from: 9,
    to: 10,
    change: (database) => {
      const columns = database.prepare("SELECT name FROM pragma_table_info('projects')").all()
      // Without the table, or with the column already in it, ALTER TABLE would fail and block
      // every later step.
      if (columns.length > 0 && !columns.some(({ name }) => name === "template_json")) {
        database.exec("ALTER TABLE projects ADD COLUMN template_json TEXT")
      }
    },
  },
  { from: 10, to: 12, change: ifMissing(USER_TEMPLATE_SCHEMA) },
  { from: 11, to: 12, change: "" },
]

/** Brings a new or older database to the current schema. What a failed step leaves is the complete schema before it. */
export const applyMigrations = (database: ProductDatabase): void => {
  // The setting belongs to the connection and isn't stored in the file. SQLite ignores it inside a
  // transaction, so it comes before the steps.
  database.exec("PRAGMA foreign_keys = ON")
  refuseNewerSchema(database)
  for (const migration of migrations) {
    // The version is read anew for each entry, since the step before may have raised it.
    if (storedSchemaVersion(database) === migration.from) migrate(database, migration)
  }
}

const migrate = (database: ProductDatabase, { from, to, change }: Migration) =>
  transaction(database, () => {
    // Another process may have been faster while this one waited for the lock.
    if (storedSchemaVersion(database) !== from) return
    if (typeof change === "string") database.exec(change)
    else change(database)
    database.exec(`PRAGMA user_version = ${to}`)
  })
