import { DatabaseSync, type SQLInputValue } from "node:sqlite"
import type { ProductDatabase, Row, SqlValue } from "./ProductDatabase.ts"
import { refuseNewerSchema } from "./schema/schemaVersion.ts"

/** How long a statement waits for another process that is writing. */
export const BUSY_TIMEOUT_MS = 5000

const isSqlValue = (value: unknown): value is SqlValue =>
  value === null || ["string", "number", "bigint"].includes(typeof value) || value instanceof Uint8Array

/** Answers nothing for the row that a query didn't find. */
export const normalizeRow = (value: unknown): Row | undefined => {
  if (value === undefined) return undefined
  if (value === null || typeof value !== "object" || Array.isArray(value)) {
    throw new Error("SQLite returned a non-object row")
  }
  const row: Record<string, SqlValue> = {}
  for (const column of Object.keys(value)) {
    const content: unknown = (value as Record<string, unknown>)[column]
    if (!isSqlValue(content)) throw new Error(`SQLite returned an unsupported value for ${column}`)
    row[column] = content
  }
  return row
}

const toNodeValues = (values: readonly SqlValue[]) => values as SQLInputValue[]

const wrap = (file: DatabaseSync): ProductDatabase => ({
  exec: (sql) => file.exec(sql),
  prepare: (sql) => {
    const statement = file.prepare(sql)
    return {
      run: (...values) => statement.run(...toNodeValues(values)),
      get: (...values) => normalizeRow(statement.get(...toNodeValues(values))),
      all: (...values) => {
        const rows = statement.all(...toNodeValues(values)).map(normalizeRow)
        return rows.filter((row) => row !== undefined)
      },
    }
  },
  close: () => file.close(),
})

export const configureFileDatabase = (database: ProductDatabase): void => {
  database.exec(`PRAGMA busy_timeout=${BUSY_TIMEOUT_MS}`)
  const answers = database.prepare("PRAGMA quick_check").all()
  if (answers.length !== 1 || answers[0]?.["quick_check"] !== "ok") {
    throw new Error("Vantelo database integrity check failed")
  }
  database.exec("PRAGMA journal_mode=WAL")
}

/** Opens the file, or creates it. A file that is damaged, newer than this build or no database stays as it was. */
export const openNodeDatabase = (filename: string): ProductDatabase => {
  const database = wrap(new DatabaseSync(filename, { timeout: BUSY_TIMEOUT_MS }))
  try {
    refuseNewerSchema(database)
    configureFileDatabase(database)
    // On macOS a commit would otherwise stay in the drive's cache, where a power failure can reach it.
    database.exec("PRAGMA fullfsync=ON")
    return database
  } catch (failure) {
    closeUnchanged(database, filename)
    throw failure
  }
}

/** The last connection to close moves the write-ahead log into the file, unless it is one that only reads. */
const closeUnchanged = (database: ProductDatabase, filename: string) => {
  let reader: DatabaseSync | undefined
  try {
    reader = new DatabaseSync(filename, { readOnly: true })
    reader.exec("SELECT 1 FROM sqlite_schema")
  } catch {
    // What cannot be read has no log either.
  }
  database.close()
  reader?.close()
}
