/*
 * Runs the cleanup of store files under `userData` and logs the outcome; a failed cleanup becomes
 * a warning and doesn't reach the caller.
 */
import { application } from "../shell/application.ts"
import type { Logger } from "../shell/logs/runLog.ts"
import { cleanupStoreFiles } from "../shell/settings/storeFiles.ts"

/** Removes the settings stores that nobody will miss. */
export const tidyStoreFiles = async (logger: Logger): Promise<void> => {
  try {
    const { deleted, scanned } = await cleanupStoreFiles(application().userData)
    // Silent when nothing was deleted.
    if (deleted.length > 0) logger.log("cleaned scoped store files", { count: deleted.length, scanned })
  } catch (error) {
    logger.warn("failed to clean scoped store files", { error })
  }
}
