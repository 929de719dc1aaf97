import { renameSync, rmSync } from "node:fs"
import { DatabaseSync } from "node:sqlite"
import { sha256 } from "../../files/sha256.ts"

/** How long a document may wait for its way to the disk. */
const flushDelay = 500
const retryDelay = 5_000

const schema = `
  PRAGMA journal_mode=WAL;
  CREATE TABLE IF NOT EXISTS document (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  CREATE TABLE IF NOT EXISTS blob (id TEXT PRIMARY KEY, data BLOB NOT NULL);`

/** The pages' unfinished work: JSON documents, and bytes that these refer to as `{ blob: { id } }`. */
export interface DesktopDraftStore {
  readonly get: (key: string) => string | undefined
  /** Without a value the document goes. Reaches the disk together with others, within half a second. */
  readonly set: (key: string, value: string | undefined) => void
  /** Answers the id, which the same bytes always have. */
  readonly putBlob: (data: Uint8Array) => string
  readonly getBlob: (id: string) => Uint8Array | undefined
  /** What can't be written stays in memory, and is tried again. */
  readonly flush: () => void
  readonly close: () => void
}

/** `onError` hears of documents that can't reach the disk. */
export const createDesktopDraftStore = (
  filename: string,
  onError: (error: unknown) => void = () => {},
): DesktopDraftStore => {
  const database = open(filename, onError)
  removeUnusedBlobs(database)
  const find = database.prepare("SELECT value FROM document WHERE key = ?")
  const remove = database.prepare("DELETE FROM document WHERE key = ?")
  const put = database.prepare(
    "INSERT INTO document (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value",
  )
  const putBlob = database.prepare("INSERT INTO blob (id, data) VALUES (?, ?) ON CONFLICT(id) DO NOTHING")
  const findBlob = database.prepare("SELECT data FROM blob WHERE id = ?")

  let pending = new Map<string, string | undefined>()
  let timer: NodeJS.Timeout | undefined

  const write = (changes: ReadonlyMap<string, string | undefined>) => {
    database.exec("BEGIN IMMEDIATE")
    try {
      for (const [key, value] of changes) {
        if (value === undefined) remove.run(key)
        else put.run(key, value)
      }
      database.exec("COMMIT")
    } catch (failure) {
      if (database.isTransaction) database.exec("ROLLBACK")
      throw failure
    }
  }

  const flush = () => {
    clearTimeout(timer)
    timer = undefined
    if (pending.size === 0) return
    write(pending)
    pending = new Map()
  }

  const flushLater = (delay: number) => {
    timer ??= setTimeout(() => {
      try {
        flush()
      } catch (error) {
        onError(error)
        flushLater(retryDelay)
      }
    }, delay).unref()
  }

  return {
    get(key) {
      if (pending.has(key)) return pending.get(key)
      return find.get(key)?.["value"] as string | undefined
    },
    set(key, value) {
      pending.set(key, value)
      flushLater(flushDelay)
    },
    putBlob(data) {
      const id = sha256(data)
      putBlob.run(id, data)
      return id
    },
    getBlob: (id) => findBlob.get(id)?.["data"] as Uint8Array | undefined,
    flush,
    close() {
      try {
        flush()
      } finally {
        database.close()
      }
    },
  }
}

/** Drafts must not keep the application from starting: a damaged file is set aside. */
const open = (filename: string, onError: (error: unknown) => void): DatabaseSync => {
  const database = new DatabaseSync(filename)
  try {
    database.exec(schema)
    return database
  } catch (error) {
    database.close()
    if (!damageCodes.includes((error as { readonly errcode?: number }).errcode)) throw error
    onError(error)
    renameSync(filename, `${filename}.damaged`)
    for (const ending of ["-wal", "-shm"]) rmSync(filename + ending, { force: true })
    return open(filename, onError)
  }
}

/** SQLITE_CORRUPT and SQLITE_NOTADB. */
const damageCodes: readonly (number | undefined)[] = [11, 26]

/** After a crash, bytes may be there whose document never reached the disk. */
const removeUnusedBlobs = (database: DatabaseSync) => {
  const used = new Set<unknown>()
  for (const { value } of database.prepare("SELECT value FROM document").iterate()) collectBlobs(String(value), used)
  const remove = database.prepare("DELETE FROM blob WHERE id = ?")
  const ids = database.prepare("SELECT id FROM blob").all()
  for (const { id } of ids) if (!used.has(id)) remove.run(id!)
}

const collectBlobs = (document: string, used: Set<unknown>) => {
  try {
    JSON.parse(document, (key, value: unknown) => {
      if (key === "blob" && typeof value === "object" && value !== null) used.add((value as { id?: unknown }).id)
      return value
    })
  } catch {
    // It is no JSON, and refers to nothing.
  }
}
