/** Typed tables written out as SQL. */
import type { SQLiteColumn, SQLiteTable } from "drizzle-orm/sqlite-core"
import { getTableConfig } from "./drizzle.ts"

const names = (columns: ReadonlyArray<{ readonly name: string }>) => columns.map(({ name }) => `\`${name}\``).join(", ")

const quoted = (name: string) => names([{ name }])

const literal = (value: unknown) => (typeof value === "string" ? `'${value}'` : String(value))

const columnClause = (column: SQLiteColumn) =>
  [
    names([column]),
    column.getSQLType(),
    column.default !== undefined && `DEFAULT ${literal(column.default)}`,
    column.primary ? "PRIMARY KEY" : column.notNull && "NOT NULL",
  ]
    .filter(Boolean)
    .join(" ")

export const createTable = (table: SQLiteTable): string => {
  const { name, columns, primaryKeys, foreignKeys } = getTableConfig(table)
  const clauses = [
    ...columns.map(columnClause),
    ...primaryKeys.map((key) => `CONSTRAINT ${quoted(`${name}_pk`)} PRIMARY KEY (${names(key.columns)})`),
    ...foreignKeys.map((key) => {
      const { columns, foreignColumns, foreignTable } = key.reference()
      const target = `${quoted(getTableConfig(foreignTable).name)} (${names(foreignColumns)}) ON DELETE ${key.onDelete}`
      return `CONSTRAINT ${quoted(`fk_${key.getName()}`)} FOREIGN KEY (${names(columns)}) REFERENCES ${target}`
    }),
  ]
  return `CREATE TABLE ${quoted(name)} (${clauses.join(", ")})`
}

export const createIndexes = (table: SQLiteTable): ReadonlyArray<string> => {
  const { name, indexes } = getTableConfig(table)
  return indexes.map(({ config }) => {
    const target = `${quoted(name)} (${names(config.columns as ReadonlyArray<SQLiteColumn>)})`
    return `CREATE ${config.unique ? "UNIQUE INDEX" : "INDEX"} ${quoted(config.name)} ON ${target}`
  })
}
