import { existsSync } from "node:fs"
import type { FileFilter } from "../port/Dialogs.ts"

/**
 * A file that is saved under a name without an ending gets that of its kind, or no program would open it. Not if that is
 * another file's name: nobody was asked whether it may be replaced.
 */
export const withEnding = (path: string, filters: readonly FileFilter[]): string => {
  const endings = filters.flatMap(({ extensions }) => extensions)
  const hasEnding = endings.some((ending) => ending === "*" || path.toLowerCase().endsWith(`.${ending.toLowerCase()}`))
  const whole = `${path}.${endings[0]}`
  return endings.length === 0 || hasEnding || existsSync(path) || existsSync(whole) ? path : whole
}
