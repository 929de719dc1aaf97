import { appendFileSync, renameSync, statSync, utimesSync } from "node:fs"
import { join } from "node:path"

export const MAX_LOG_FILE_SIZE = 5 * 1024 * 1024

/** The name of a scope as that of a file. */
export const safeLogName = (name: string): string => name.replaceAll(/[^A-Za-z0-9_.-]/g, "_") || "main"

/**
 * Appends to the log of a scope. A file that would grow too large is set aside as `<scope>.old.log`, in place of the
 * one before. What can't be written, on a full disk for instance, is lost: no work fails for its log.
 */
export const appendToLog = (folder: string, scope: string, line: string): void => {
  const file = join(folder, `${scope}.log`)
  try {
    const size = sizeOf(file)
    const isFull = size > 0 && size + Buffer.byteLength(line) > MAX_LOG_FILE_SIZE
    if (isFull) renameSync(file, join(folder, `${scope}.old.log`))
    appendFileSync(file, line)
    keepYoung(folder)
  } catch {
    // The line is on the console too.
  }
}

const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size ?? 0

const day = 24 * 60 * 60 * 1000

/** Another start removes old folders, and must not take that of a run which has been going on for a week. */
const keepYoung = (folder: string) => {
  const now = Date.now()
  if (now - statSync(folder).mtimeMs > day) utimesSync(folder, now / 1000, now / 1000)
}
