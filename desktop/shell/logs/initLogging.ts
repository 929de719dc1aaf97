import { readdirSync, rmSync, statSync } from "node:fs"
import { join } from "node:path"
import { initConsoleTransport } from "./consoleOutput.ts"
import { initRunDirectory, type Logger, logsRoot, scopedLogger } from "./runLog.ts"

export const MAX_LOG_AGE_DAYS = 7

let logger: Logger | undefined

/** The application's own log, `main.log`. Undefined before logging has started. */
export const getLogger = (): Logger | undefined => logger

/** Starts the logs of this run, once the user-data folder is fixed and before anything is worth a line. */
export const initLogging = (): Logger => {
  initRunDirectory()
  initConsoleTransport()
  cleanup()
  logger = scopedLogger("main")
  return logger
}

const day = 24 * 60 * 60 * 1000

/** Removes the logs of runs that are older than a week. An entry that refuses stays. */
const cleanup = () => {
  for (const name of readdirSync(logsRoot())) {
    const entry = join(logsRoot(), name)
    try {
      if (Date.now() - statSync(entry).mtimeMs > MAX_LOG_AGE_DAYS * day) rmSync(entry, { recursive: true, force: true })
    } catch {
      // The next start tries again.
    }
  }
}
