/**
 * The application's first code: its start, step by step. What shows the windows and the engine take longest, so they
 * start before everything else has even loaded.
 */
import { startupMetrics } from "./app/startupMetrics.ts"
import { beforeQuitting, registerApplicationEvents } from "./app/applicationEvents.ts"
import { startEngine, stopEngine } from "./app/engineServer.ts"
import { openApplication, type OpenedApplication } from "./app/openApplication.ts"
import { tidyStoreFiles } from "./app/tidyStoreFiles.ts"
import { preferAppEnv } from "./shell/environment/preferAppEnv.ts"
import { startNetLog } from "./shell/logs/networkLog.ts"
import { useSystemNetwork } from "./shell/sidecar/networkAccess.ts"
import { freePort } from "./shell/system/freePort.ts"

const start = async ({ host, logger, userData }: OpenedApplication) => {
  const sparePort = await freePort()
  // Starts side by side with the login shell, and the engine with both. Nothing may wait until all three are under way.
  const ready = host.app.start()
  preferAppEnv(userData)
  registerApplicationEvents(host)
  const isQuitting = beforeQuitting(host, stopEngine)
  const engine = startEngine(logger, sparePort)
  useSystemNetwork(logger)
  const windows = import("./app/openMainWindows.ts")
  await ready
  startupMetrics.mark("main-ready")

  await tidyStoreFiles(logger)
  const { openMainWindows, servePages } = await windows
  servePages()
  await startNetLog().catch((error: unknown) => logger.warn("failed to start net log", { error }))
  await engine
  startupMetrics.mark("server-ready")
  if (!isQuitting()) await openMainWindows()
}

const giveUp = async (error: unknown, opened?: OpenedApplication) => {
  process.exitCode = 1
  opened?.logger.error("the application could not start", { error })
  await (await import("./app/startFailure.ts")).tellStartFailure(error)
  if (opened) opened.host.app.quit()
  else process.exit()
}

let opened: OpenedApplication | undefined
try {
  opened = openApplication()
  if (opened.host.app.requestSingleInstanceLock()) await start(opened)
  else opened.host.app.quit()
} catch (error) {
  await giveUp(error, opened)
}
