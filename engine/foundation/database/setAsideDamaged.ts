import { existsSync, renameSync } from "node:fs"
import { DatabaseSync } from "node:sqlite"
import { Effect } from "effect"

const SQLITE_CORRUPT = 11
const SQLITE_NOTADB = 26

const isDamage = (cause: unknown) => {
  const { errcode = 0 } = cause as { readonly errcode?: number }
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(errcode & 0xff)
}

const readSchema = (filename: string) => {
  const native = new DatabaseSync(filename)
  try {
    native.prepare("SELECT count(*) FROM sqlite_schema").get()
  } finally {
    native.close()
  }
}

/** SQLite would take the log of the damaged file for that of the new one. */
const rename = (filename: string, marked: string) => {
  for (const part of ["-wal", "-shm", ""]) if (existsSync(filename + part)) renameSync(filename + part, marked + part)
}

/** Gives the new name of a damaged file. Whatever else is wrong is told by whoever opens it. */
const setAside = (filename: string): string | undefined => {
  if (filename === ":memory:" || !existsSync(filename)) return undefined
  try {
    readSchema(filename)
    return undefined
  } catch (cause) {
    if (!isDamage(cause)) return undefined
  }
  const marked = `${filename}.damaged-${Date.now()}`
  rename(filename, marked)
  return marked
}

/**
 * A file that SQLite can't read any more would keep the engine from starting for ever. It stays beside the new one, for
 * whoever wants to save what it holds.
 */
export const setAsideDamaged = Effect.fnUntraced(function* (database: string) {
  const kept = setAside(database)
  if (kept) yield* Effect.logError("the database is damaged, beginning anew", { database, kept })
})
