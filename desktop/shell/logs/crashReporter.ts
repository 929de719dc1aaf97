import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { application } from "../application.ts"
import { write } from "./runLog.ts"

/** Where dumps of crashes lie. The host has to be given it, for those of the windows. */
export const crashDumpFolder = (userData: string): string => join(userData, "Crashpad")

/** From here on, a crash of the main process leaves a report behind. Nothing is ever sent. */
export const initCrashReporter = (): void => {
  const path = crashDumpFolder(application().userData)
  mkdirSync(path, { recursive: true, mode: 0o700 })
  if (process.report) {
    Object.assign(process.report, {
      directory: path,
      compact: true,
      reportOnFatalError: true,
      reportOnUncaughtException: true,
      // It is full of keys.
      excludeEnv: true,
      excludeNetwork: true,
    })
  }
  write("crash", "crash reporter started", { path })
}
