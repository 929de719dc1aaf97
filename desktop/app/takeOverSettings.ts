import type { Logger } from "../shell/logs/runLog.ts"
import { migrate, tauriDir } from "../shell/settings/migrateEarlierSettings.ts"
import { APP_IDS, CHANNEL } from "./identity.ts"

/** Takes over what the earlier build has left. Nobody should have to do without the application because of it. */
export const takeOverSettings = (logger: Logger): void => {
  try {
    migrate(tauriDir(APP_IDS[CHANNEL]), logger)
  } catch (error) {
    logger.warn("failed to take over earlier settings", { error })
  }
}
