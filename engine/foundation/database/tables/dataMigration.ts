import { integer, sqliteTable, text } from "../drizzle.ts"

/** Migrations of data, as opposed to tables. None exists today. */
export const DataMigrationTable = sqliteTable("data_migration", {
  name: text().primaryKey(),
  time_completed: integer().notNull(),
})
