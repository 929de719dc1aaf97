/*
 * Opens new, newer, damaged and foreign files, and checks that a refused one keeps its bytes,
 * including those of its write-ahead log. For that, `crashed` leaves a change in the log alone,
 * which an ordinary close would move into the database file. The last cases check which values a
 * row may hold.
 */
import { copyFileSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { describe, expect, it } from "vitest"
import { openProductDatabase } from "./openProductDatabase.ts"
import { normalizeRow, openNodeDatabase } from "./openNodeDatabase.ts"
import { temporaryFolder } from "../testing/temporaryFolder.ts"
import { temporaryStorage } from "./testing/temporaryStorage.ts"

/** The contents of all files but the index of the write-ahead log, which every reader makes anew. */
const contents = (folder: string) =>
  readdirSync(folder)
    .filter((name) => !name.endsWith("-shm"))
    .map((name) => [name, readFileSync(join(folder, name)).toString("base64")])

/** The database files as a process leaves them that is killed while its last changes still stand in the log. */
const crashed = async (change: string) => {
  using storage = temporaryStorage()
  for (let count = 0; count < 20; count++) await storage.addProject()
  // Empties the log into the database file, so that afterwards the log holds nothing but the
  // change.
  storage.database.exec("PRAGMA wal_checkpoint(TRUNCATE)")
  storage.database.exec(change)
  const folder = temporaryFolder()
  // Copied while the storage is still open, since closing it would move the log into the file.
  // SQLite rebuilds the missing "-shm" file from the log.
  for (const name of ["vantelo.db", "vantelo.db-wal"]) {
    copyFileSync(join(storage.path, "database", name), join(folder.path, name))
  }
  return folder
}

/** Lowers the number of entries that the index's first page tells. */
const dropIndexEntry = (path: string, index: string) => {
  // Only reads, so that closing it leaves the log where it is.
  const reader = new DatabaseSync(path, { readOnly: true })
  const page = reader.prepare("SELECT rootpage FROM sqlite_schema WHERE name = ?").get(index)?.["rootpage"]
  reader.close()
  const file = readFileSync(path)
  // Pages count from 1 and have 4096 bytes here; the number of entries takes two bytes at offset 3
  // of the page. Root page 5 would give 4 * 4096 + 3 = 16387.
  const entryCount = (Number(page) - 1) * 4096 + 3
  file.writeUInt16BE(file.readUInt16BE(entryCount) - 1, entryCount)
  writeFileSync(path, file)
}

describe("opening the database", () => {
  it("makes a new file with a write-ahead log, and waits for other writers", () => {
    using folder = temporaryFolder()
    const database = openNodeDatabase(join(folder.path, "new.db"))
    expect(database.prepare("PRAGMA journal_mode").get()).toEqual({ journal_mode: "wal" })
    expect(database.prepare("PRAGMA busy_timeout").get()).toEqual({ timeout: 5000 })
    database.close()
  })

  it("refuses a newer schema and changes nothing", async () => {
    // The file itself still says 12, and only the log says 13, so the refusal also shows that the
    // log was read.
    using folder = await crashed("PRAGMA user_version = 13")
    const before = contents(folder.path)
    expect(() => openProductDatabase(join(folder.path, "vantelo.db"))).toThrow(
      "Database schema 13 is newer than supported 12",
    )
    expect(contents(folder.path)).toEqual(before)
  })

  it("refuses a damaged file and changes nothing", async () => {
    using folder = await crashed("UPDATE projects SET name = 'Last change'")
    const path = join(folder.path, "vantelo.db")
    dropIndexEntry(path, "idx_projects_updated_at")
    const before = contents(folder.path)
    expect(() => openProductDatabase(path)).toThrow("Vantelo database integrity check failed")
    expect(contents(folder.path)).toEqual(before)
  })

  it("refuses a file that is no database and changes nothing", () => {
    using folder = temporaryFolder()
    const path = join(folder.path, "vantelo.db")
    // With no SQLite header, the file fails at the first statement that reads it, and the
    // read-only connection made while closing fails likewise.
    writeFileSync(path, "Dear diary")
    const before = contents(folder.path)
    expect(() => openProductDatabase(path)).toThrow("file is not a database")
    expect(contents(folder.path)).toEqual(before)
  })
})

describe("a row", () => {
  it("keeps numbers, texts, bytes and nothing", () => {
    using storage = temporaryStorage()
    const row = storage.database.prepare("SELECT 1.5 AS number, 'a' AS text, x'00ff' AS bytes, NULL AS empty").get()
    expect(row).toEqual({ number: 1.5, text: "a", bytes: new Uint8Array([0, 255]), empty: null })
    // A query without a result gives undefined, unlike a null inside a row.
    expect(storage.database.prepare("SELECT 1 WHERE 0").get()).toBeUndefined()
  })

  // SQLite doesn't return such values itself, so they go to normalizeRow directly.
  it.each([
    [null, "SQLite returned a non-object row"],
    [[1], "SQLite returned a non-object row"],
    [{ id: 1, flag: true }, "SQLite returned an unsupported value for flag"],
  ])("cannot be %o", (value, message) => {
    expect(() => normalizeRow(value)).toThrow(message)
  })
})
