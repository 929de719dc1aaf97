/** The engine's log on disk: one file per day, shared by all engine processes of the user and kept for a week. */
import { Effect, Logger } from "effect"
import { appendFileSync } from "node:fs"
import { mkdir, readdir, rm } from "node:fs/promises"
import { join } from "node:path"
import { logLine } from "./logLine.ts"

const week = 7 * 24 * 60 * 60 * 1000

const fileOf = (time: number) => `${new Date(time).toISOString().slice(0, 10)}.log`

const prepare = async (directory: string) => {
  await mkdir(directory, { recursive: true })
  const oldest = fileOf(Date.now() - week)
  const old = (await readdir(directory)).filter((name) => /^\d{4}-\d\d-\d\d\.log$/.test(name) && name < oldest)
  await Promise.all(old.map((name) => rm(join(directory, name), { force: true })))
}

/**
 * Lines are written at once and not in batches: the last ones before a crash are those that matter, and no timer keeps a
 * process alive that has nothing else to do.
 */
export const logFile = (directory: string): Effect.Effect<Logger.Logger<unknown, void>> =>
  Effect.as(
    Effect.promise(() => prepare(directory)),
    Logger.make((options) => {
      try {
        appendFileSync(join(directory, fileOf(Date.now())), `${logLine(options)}\n`, { mode: 0o600 })
      } catch {
        // A full disk must not stop the work that is being logged. If somebody has removed the folder, later lines have one.
        void mkdir(directory).catch(() => {})
      }
    }),
  )
