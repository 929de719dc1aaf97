/** The application's first code: its start, step by step. */
import { startupMetrics } from "./app/telemetry.ts"
import { beforeQuitting, registerApplicationEvents } from "./app/applicationEvents.ts"
import { engineSecrets, startEngine, stopEngine } from "./app/engineServer.ts"
import { openApplication } from "./app/openApplication.ts"
import { openMainWindows } from "./app/openMainWindows.ts"
import { tidyStoreFiles } from "./app/tidyStoreFiles.ts"
import { preferAppEnv } from "./shell/environment/preferAppEnv.ts"
import { startNetLog } from "./shell/logs/networkLog.ts"
import { registerRendererProtocol } from "./shell/windows/pages/rendererProtocol.ts"
import { setSensitiveValues } from "./shell/windows/recoveryHandlers.ts"
import { registerWindowChannels } from "./shell/windows/registerWindowChannels.ts"

const { host, logger, userData } = openApplication()

const start = async () => {
  // What shows the windows starts while the login shell is asked, and the engine side by side with it.
  const ready = host.app.start()
  preferAppEnv(userData)
  registerApplicationEvents(host)
  beforeQuitting(host, stopEngine)
  const engine = startEngine(logger)
  await ready
  startupMetrics.mark("main-ready")

  await tidyStoreFiles(logger)
  registerRendererProtocol()
  registerWindowChannels()
  setSensitiveValues(engineSecrets)
  await startNetLog().catch((error: unknown) => logger.warn("failed to start net log", { error }))
  await engine
  startupMetrics.mark("server-ready")
  await openMainWindows()
}

const giveUp = (error: unknown) => {
  logger.error("the application could not start", { error })
  process.exitCode = 1
  host.app.quit()
}

if (host.app.requestSingleInstanceLock()) await start().catch(giveUp)
else host.app.quit()
