import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { setTimeout as pause } from "node:timers/promises"
import { root } from "./step.ts"

/** Runs the work when no other process does work of this name. Several starts may need the same build. */
export const oneAtATime = async <Result>(name: string, work: () => Promise<Result>): Promise<Result> => {
  const locks = join(root, ".cache", "locks")
  mkdirSync(locks, { recursive: true })
  const file = join(locks, `${name.replaceAll("/", "-")}.lock`)
  let lock = take(file)
  while (!lock) {
    await pause(100)
    lock = take(file)
  }
  try {
    return await work()
  } finally {
    lock.close()
  }
}

/** SQLite's code for a file that another process has locked. */
const busy = 5

/** The lock is that of a database file, for it ends with the process, however the process ends. */
const take = (file: string): DatabaseSync | undefined => {
  const database = new DatabaseSync(file)
  try {
    database.exec("PRAGMA busy_timeout = 0; PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE")
    return database
  } catch (error) {
    database.close()
    if ((error as { readonly errcode?: number }).errcode === busy) return undefined
    throw error
  }
}
