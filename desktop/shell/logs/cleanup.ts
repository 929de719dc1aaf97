import { readdirSync, rmSync, statSync } from "node:fs"
import { join } from "node:path"

export const MAX_LOG_AGE_DAYS = 7

const day = 24 * 60 * 60 * 1000

/** Removes the logs of runs that are older than a week. An entry that refuses stays. */
export const cleanup = (logsRoot: string, now = Date.now()): void => {
  for (const name of readdirSync(logsRoot)) {
    const entry = join(logsRoot, name)
    try {
      if (now - statSync(entry).mtimeMs > MAX_LOG_AGE_DAYS * day) rmSync(entry, { recursive: true, force: true })
    } catch {
      // The next start tries again.
    }
  }
}
