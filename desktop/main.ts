/**
 * The application's first code: its start, step by step. What shows the windows and the engine take longest, so they
 * start before everything else has even loaded.
 */
import { startupMetrics } from "./app/startupMetrics.ts"
import { beforeQuitting, registerApplicationEvents } from "./app/applicationEvents.ts"
import { createEngine, type Engine } from "./app/engineServer.ts"
import { openApplication, type OpenedApplication } from "./app/openApplication.ts"
import type { EnginePreparation } from "./app/prepareEngine.ts"
import { tidyStoreFiles } from "./app/tidyStoreFiles.ts"
import { preferAppEnv } from "./shell/environment/preferAppEnv.ts"
import { startNetLog } from "./shell/logs/networkLog.ts"
import { useSystemNetwork } from "./shell/sidecar/networkAccess.ts"
import type { Logger } from "./shell/logs/runLog.ts"
import { freePort } from "./shell/system/freePort.ts"

const start = async ({ host, logger, userData }: OpenedApplication) => {
  const sparePort = await freePort()
  // Starts side by side with the login shell, and the engine with both. Nothing may wait until all three are under way.
  const ready = host.app.start()
  preferAppEnv(userData)
  registerApplicationEvents(host)
  useSystemNetwork(logger)
  const prepared = import("./app/prepareEngine.ts").then(({ prepareEngine }) => prepareEngine(logger))
  const engine = createEngine({
    logger,
    sparePort,
    environment: async () => (await prepared).environment(),
    onStarted: async () => (await prepared).modelSettings.markRuntimeSynced(),
    // A product that could not open has said so.
    onEvent: (event) => void product.then(({ engineChanged }) => engineChanged(event)).catch(() => {}),
  })
  const isQuitting = beforeQuitting(host, async () => {
    await engine.end()
    // One that could not open has nothing to close, and has said so.
    await (await product.catch(() => undefined))?.close()
  })
  const engineStarted = engine.start()
  // The rest loads while the engine starts. Whoever needs it hears if something fails.
  const product = openProduct(logger, engine, prepared)
  const windows = prepared.then(() => Promise.all([import("./app/servePages.ts"), import("./app/openMainWindows.ts")]))
  for (const loading of [product, windows]) loading.catch(() => {})
  await ready
  startupMetrics.mark("main-ready")

  await tidyStoreFiles(logger)
  const [{ servePages }, { openMainWindows }] = await windows
  servePages(engine, (await prepared).modelSettings)
  const { start: startWork } = await product
  await startNetLog().catch((error: unknown) => logger.warn("failed to start net log", { error }))
  await engineStarted
  startupMetrics.mark("server-ready")
  if (isQuitting()) return
  void startWork().catch((error: unknown) => logger.warn("Vantelo workflow startup reconcile failed", { error }))
  await openMainWindows()
}

const openProduct = async (logger: Logger, engine: Engine, preparation: Promise<EnginePreparation>) => {
  const prepared = await preparation
  return (await import("./app/openProduct.ts")).openProduct(logger, engine, prepared)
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
