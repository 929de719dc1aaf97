import { cleanup } from "./cleanup.ts"
import { initConsoleTransport } from "./consoleOutput.ts"
import { initRunDirectory, type Logger, logsRoot, scopedLogger } from "./runLog.ts"

let logger: Logger | undefined

/** The application's own log, `main.log`. Undefined before logging has started. */
export const getLogger = (): Logger | undefined => logger

/** Starts the logs of this run, once the user-data folder is fixed and before anything is worth a line. */
export const initLogging = (): Logger => {
  initRunDirectory()
  initConsoleTransport()
  cleanup(logsRoot())
  logger = scopedLogger("main")
  return logger
}
