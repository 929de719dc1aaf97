import { type Dirent, readdirSync } from "node:fs"
import { getStore } from "../settings/getStore.ts"
import { OLD_LAYOUT_ELIGIBLE_KEY, SETTINGS_STORE } from "../settings/settingsKeys.ts"

type Entry = Pick<Dirent, "name" | "isDirectory">

/** Whether an earlier build has left its traces among these entries of the user-data folder. */
export const hasExistingAppState = (entries: readonly Entry[]): boolean =>
  entries.some(
    (entry) =>
      entry.name === SETTINGS_STORE ||
      entry.name.endsWith(".dat") ||
      /^window-state-.+\.json$/.test(entry.name) ||
      (entry.name === "tessaret" && entry.isDirectory()),
  )

/**
 * Decides once for a user-data folder whether its user knows the old layout. It has to come first at every start, before
 * anything else leaves traces.
 */
export const initializeOldLayoutEligibility = (userDataPath: string): boolean => {
  const entries = entriesOf(userDataPath)
  const stored = getStore().get(OLD_LAYOUT_ELIGIBLE_KEY)
  if (typeof stored === "boolean") return stored
  const isEligible = hasExistingAppState(entries)
  getStore().set(OLD_LAYOUT_ELIGIBLE_KEY, isEligible)
  return isEligible
}

export const isOldLayoutEligible = (): boolean => getStore().get(OLD_LAYOUT_ELIGIBLE_KEY) === true

const entriesOf = (folder: string): readonly Entry[] => {
  try {
    return readdirSync(folder, { withFileTypes: true })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return []
    throw error
  }
}
