/**
 * The typed query builder. Import it from here only: its package lists so many exports that Node needs up to a second
 * to import it, and next to nothing to require it.
 */
import { createRequire } from "node:module"
import type { SelectedFieldsOrdered } from "drizzle-orm/sqlite-core"

const require = createRequire(import.meta.url)
const orm = require("drizzle-orm") as typeof import("drizzle-orm")
const core = require("drizzle-orm/sqlite-core") as typeof import("drizzle-orm/sqlite-core")

export const { and, asc, count, desc, eq, gt, gte, inArray, isNotNull, isNull, like, lt, lte, max, min } = orm
export const { ne, not, notInArray, or, sql, sum } = orm
export const { customType, getTableConfig, index, integer, primaryKey, real, sqliteTable, text, uniqueIndex } = core

export const { BaseSQLiteDatabase, SQLiteAsyncDialect } = core
export const queries = [core.SQLiteSelectBase, core.SQLiteInsertBase, core.SQLiteUpdateBase, core.SQLiteDeleteBase]

/** Which tables of a query always have a row; a table outside that list gives `null` when its join found none. */
export type Joins = Readonly<Record<string, boolean>>

/** Turns the values of one row into the record that the query asked for. The package doesn't declare its type. */
export const { mapResultRow } = require("drizzle-orm/utils") as {
  readonly mapResultRow: (fields: SelectedFieldsOrdered, values: ReadonlyArray<unknown>, joins?: Joins) => unknown
}
