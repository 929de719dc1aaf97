import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { application } from "../application.ts"
import { appendToLog, safeLogName } from "./appendToLog.ts"
import { writeToConsole } from "./consoleOutput.ts"
import { type LogLevel, logLine } from "./logLine.ts"

let runDirectory: string | undefined

/** Where the logs of this run lie, or undefined before logging has started. */
export const currentLogRunDirectory = (): string | undefined => runDirectory

/** Here are the folders of all runs. */
export const logsRoot = (): string => join(application().userData, "logs")

/** A time as it names folders and archives: "20260912T101500", in UTC. */
export const stamp = (time = new Date()): string => time.toISOString().slice(0, 19).replaceAll(/[-:]/g, "")

/** Makes the folder of this run, named by the time of its start. */
export const initRunDirectory = (): void => openRunDirectory(join(logsRoot(), stamp()))

/** Has everything logged in this folder from now on, or nowhere. */
export const openRunDirectory = (folder: string | undefined): void => {
  // Logs tell much about their user, who may not be alone on the machine.
  if (folder !== undefined) mkdirSync(folder, { recursive: true, mode: 0o700 })
  runDirectory = folder
}

/**
 * Logs a message under a scope, such as "window", which has a file of its own. The fields of `extra` follow the
 * message. Before logging has started, this does nothing.
 */
export const write = (scope: string, message: string, extra?: unknown, level: LogLevel = "info"): void =>
  log(scope, level, message, [extra])

/** The log of one scope. */
export interface Logger {
  log(message: string, ...extra: readonly unknown[]): void
  warn(message: string, ...extra: readonly unknown[]): void
  error(message: string, ...extra: readonly unknown[]): void
}

export const scopedLogger = (scope: string): Logger => ({
  log: (message, ...extra) => log(scope, "info", message, extra),
  warn: (message, ...extra) => log(scope, "warn", message, extra),
  error: (message, ...extra) => log(scope, "error", message, extra),
})

const log = (name: string, level: LogLevel, message: string, extra: readonly unknown[]) => {
  if (runDirectory === undefined) return
  const scope = safeLogName(name)
  const line = logLine({ time: new Date(), level, scope, message, extra })
  appendToLog(runDirectory, scope, line)
  writeToConsole(line)
}
