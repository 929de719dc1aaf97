/*
 * Runs the migrations on real database files in temporary folders and compares the schema they
 * lead to with that of a new database. Both schemas become sorted lines of text, so that a
 * difference shows as a line that one side lacks. Databases of older versions are made on the
 * spot: each starts from FIRST_SCHEMA, and a connection that throws stops the migration at the
 * wanted version. Further cases look at stored rows, tables that are already there, a step that
 * fails, and foreign keys.
 */
import { join } from "node:path"
import { exampleProject } from "@vantelo/contracts/testing/exampleProject"
import { describe, expect, it } from "vitest"
import { SqliteExportHistoryPersistence } from "./exports/SqliteExportHistoryPersistence.ts"
import { applyMigrations } from "./migrations.ts"
import { openNodeDatabase } from "./openNodeDatabase.ts"
import type { ProductDatabase } from "./ProductDatabase.ts"
import { storedSchemaVersion } from "./schema/schemaVersion.ts"
import { listProjects } from "./SqliteProjectRepository.ts"
import { FIRST_SCHEMA } from "./testing/firstSchema.ts"
import { temporaryFolder } from "../testing/temporaryFolder.ts"

const openNew = (folder: { readonly path: string }) => openNodeDatabase(join(folder.path, "vantelo.db"))

/** A line for every column, key, uniqueness and index, whatever the order in which they were made. */
const schemaLines = (database: ProductDatabase): string[] => {
  const rows = (sql: string, name: unknown) => database.prepare(sql).all(name as string)
  const tables = database.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all()
  const lines = tables.flatMap(({ name: table }) => [
    `table ${table}`,
    ...rows("SELECT * FROM pragma_table_xinfo(?)", table).map(
      (column) =>
        `${table}.${column["name"]} ${column["type"]}${column["notnull"] ? " NOT NULL" : ""} key ${column["pk"]} default ${column["dflt_value"]}`,
    ),
    ...rows("SELECT * FROM pragma_foreign_key_list(?)", table).map(
      (key) => `${table}.${key["from"]} refers to ${key["table"]}.${key["to"]} on delete ${key["on_delete"]}`,
    ),
    ...rows('SELECT * FROM pragma_index_list(?) WHERE "unique" = 1', table).map((index) => {
      // SQLite appends further columns to an index, such as the rowid, and marks them with key 0.
      // Only the columns that the index was declared with count here.
      const columns = rows("SELECT name, coll FROM pragma_index_xinfo(?) WHERE key = 1", index["name"])
      // The index's own name is left out, since SQLite numbers the automatic ones. A uniqueness
      // declared in the table and one made by a separate index thus give the same line.
      return `${table} unique by ${columns.map(({ name, coll }) => `${name} ${coll}`).join(", ")} partial ${index["partial"]}`
    }),
  ])
  // Automatic indexes have no SQL text; the lines above cover them. SQLite stores the text without
  // IF NOT EXISTS, so that ifMissing leaves no trace in the comparison.
  const indexes = database.prepare("SELECT name, sql FROM sqlite_schema WHERE type = 'index' AND sql IS NOT NULL").all()
  return [...lines, ...indexes.map(({ name, sql }) => `index ${name}: ${sql}`)].toSorted()
}

const newSchema = () => {
  using folder = temporaryFolder()
  const database = openNew(folder)
  applyMigrations(database)
  const lines = schemaLines(database)
  database.close()
  return lines
}

/** A connection that fails as soon as the schema has reached the version, as if the process had ended there. */
const stoppedAt = (database: ProductDatabase, version: number): ProductDatabase => ({
  ...database,
  // Each step's transaction begins with this statement. Throwing here leaves the steps before it
  // committed and the next one not begun: stopped at 4, the database has the changes of 1 to 2, 2
  // to 3 and 3 to 4.
  exec: (sql) => {
    if (sql === "BEGIN IMMEDIATE" && storedSchemaVersion(database) === version) throw new Error("stopped")
    database.exec(sql)
  },
})

const without = (lines: readonly string[], others: readonly string[]) => lines.filter((line) => !others.includes(line))

describe("migrations", () => {
  it.each([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11])("lead from version %i to the schema of a new database", (version) => {
    using folder = temporaryFolder()
    const database = openNew(folder)
    database.exec(FIRST_SCHEMA)
    if (version < 11) expect(() => applyMigrations(stoppedAt(database, version))).toThrow("stopped")
    else {
      // No step leads to 11, because 10 goes straight to 12, so a migration can't be stopped
      // there. As the step from 11 changes no tables, a finished database with its number set back
      // serves as one.
      applyMigrations(database)
      database.exec("PRAGMA user_version = 11")
    }
    expect(storedSchemaVersion(database)).toBe(version)
    applyMigrations(database)
    expect(storedSchemaVersion(database)).toBe(12)

    // SQLite adds no NOT NULL column without a default, so that these columns stay optional in older databases.
    const [migrated, made] = [schemaLines(database), newSchema()]
    // The order matters: the lists below are compared in sorted order, and the line of the index
    // falls between the columns of exports and those of slide_revisions, which is why the list is
    // cut after two.
    const added = [
      "exports.daz_urezid_version TEXT",
      "exports.source_digest TEXT",
      "slide_revisions.after_digest TEXT",
      "slide_revisions.before_digest TEXT",
      "slide_revisions.project_revision INTEGER",
      "slide_revisions.version INTEGER",
    ]
    expect(without(made, migrated)).toEqual(added.map((column) => `${column} NOT NULL key 0 default null`))
    // The index is named only in migrated databases. A new one has the same uniqueness without
    // this index, or its "unique by" line would show up as a difference too.
    expect(without(migrated, made)).toEqual([
      ...added.slice(0, 2).map((column) => `${column} key 0 default null`),
      "index idx_slide_revisions_version: CREATE UNIQUE INDEX idx_slide_revisions_version ON slide_revisions (project_id, slide_id, version)",
      ...added.slice(2).map((column) => `${column} key 0 default null`),
    ])
    database.close()
  })

  it("keep the projects and decks of the oldest schema", async () => {
    using folder = temporaryFolder()
    const database = openNew(folder)
    database.exec(FIRST_SCHEMA)
    // The values name no columns, so they must match the first schema exactly and go in before the
    // migrations add more.
    database.exec(`
      INSERT INTO projects VALUES ('${exampleProject.id}', 1, 'Board meeting', 'generate-pptx', 'CREATED', 0, NULL,
        '${exampleProject.projectPath}', 'ppt169', 'en', 0, NULL, NULL, '6.4.0', NULL, NULL,
        '2026-03-01T09:00:00Z', '2026-03-01T09:00:00Z', NULL, NULL);
      INSERT INTO exports VALUES ('0190a6e2-7c1b-7def-8abc-0123456789ab', '${exampleProject.id}', 1, 'exports/v001.pptx',
        NULL, 'validation/v001.report.json', 3, 9000, 'SUCCEEDED', '[]', '2026-03-01T09:00:00Z')`)
    applyMigrations(database)
    expect(listProjects(database)).toEqual([exampleProject])
    const versions = await new SqliteExportHistoryPersistence(database).listVersions(exampleProject.id)
    // The added column is null in this old row, and exportFromRow puts "unknown" in its place.
    expect(versions).toMatchObject([{ version: 1, dazUrezidVersion: "unknown" }])
    database.close()
  })

  it("leave the tables alone that a file without version already has", () => {
    using folder = temporaryFolder()
    const database = openNew(folder)
    // A new file has version 0, so this one takes the step for new databases, whose statements
    // skip a table that exists, even if its columns differ.
    database.exec("CREATE TABLE sources (id TEXT)")
    applyMigrations(database)
    expect(storedSchemaVersion(database)).toBe(12)
    expect(schemaLines(database).filter((line) => /^(table )?sources/.test(line))).toEqual([
      "sources.id TEXT key 0 default null",
      "table sources",
    ])
    expect(schemaLines(database)).toContain("table user_templates")
    database.close()
  })

  it("undo a step that fails and keep the version before it", () => {
    using folder = temporaryFolder()
    const database = openNew(folder)
    database.exec(FIRST_SCHEMA)
    // The step from 4 to 5 creates this table without IF NOT EXISTS and fails on it. The steps up
    // to 4 are committed by then and stay, while nothing of the failed one may remain.
    database.exec("CREATE TABLE quality_issues (id TEXT)")
    expect(() => applyMigrations(database)).toThrow("already exists")
    expect(storedSchemaVersion(database)).toBe(4)
    expect(schemaLines(database)).not.toContain("table quality_runs")
    database.close()
  })

  it("switch foreign keys on, also when there is nothing to change", () => {
    using folder = temporaryFolder()
    const database = openNew(folder)
    applyMigrations(database)
    // The database is at version 12 now, so the second call runs no step and can only switch the
    // keys on again.
    database.exec("PRAGMA foreign_keys = OFF")
    applyMigrations(database)
    expect(() =>
      database.exec("INSERT INTO project_events VALUES ('e', 'nobody', NULL, 'x', NULL, NULL, '{}', '')"),
    ).toThrow("FOREIGN KEY")
    database.close()
  })
})
