/**
 * The application's start, step by step. What shows the windows takes longest, so it starts before everything else has
 * even loaded; the engine comes last, for it is needed last.
 */
import { setImmediate } from "node:timers/promises"
import { startupMetrics } from "./app/startupMetrics.ts"
import { beforeQuitting, registerApplicationEvents, returnWhenLost } from "./app/applicationEvents.ts"
import { createBackgroundEngine } from "./app/backgroundEngine.ts"
import { createEngine, type Engine, runsInBackground } from "./app/engineServer.ts"
import { nameTestFolders } from "./app/onboardingTestRoot.ts"
import { openApplication, type OpenedApplication } from "./app/openApplication.ts"
import type { EnginePreparation } from "./app/prepareEngine.ts"
import { collectAtRest } from "./process/collectAtRest.ts"
import { preferAppEnv } from "./shell/environment/preferAppEnv.ts"
import { startNetLog } from "./shell/logs/networkLog.ts"
import { trustSystemCertificates, useSystemProxy } from "./shell/sidecar/networkAccess.ts"
import { freePort } from "./shell/system/freePort.ts"
import { registerRendererProtocol } from "./shell/windows/pages/rendererProtocol.ts"

/** Opens Vantelo. `build` brings up to date what it runs on, while its browser starts. */
export const openVantelo = async (build: () => Promise<void> = async () => {}): Promise<void> => {
  let opened: OpenedApplication | undefined
  try {
    opened = openApplication()
    if (opened.host.app.requestSingleInstanceLock()) await start(opened, build)
    else opened.host.app.quit()
  } catch (error) {
    await giveUp(error, opened)
  }
}

const start = async (opened: OpenedApplication, build: () => Promise<void>) => {
  const { host, logger } = opened
  const ready = host.app.start({ showsWindow: true })
  // It fails at once where there is no browser, and is awaited only later.
  ready.catch(() => {})
  registerApplicationEvents(host)
  // The browser's process begins now, before this one is busy with the rest.
  await setImmediate()
  const built = build()
  const prepared = prepare(opened, built)
  const engine = (runsInBackground ? createBackgroundEngine : createEngine)({
    logger,
    freePort,
    environment: async () => (await prepared).environment(),
    onStarted: async () => (await prepared).modelSettings.markRuntimeSynced(),
    // A product that could not open has said so.
    onEvent: (event) => void product.then(({ engineChanged }) => engineChanged(event)).catch(() => {}),
  })
  const isQuitting = beforeQuitting(host, async () => {
    // One that could not open has nothing to close, and has said so.
    const opened = await product.catch(() => undefined)
    await opened?.pause()
    await engine.end()
    await opened?.close()
  })
  returnWhenLost(host, isQuitting)
  const product = openProduct(opened, engine, prepared)
  // Whoever needs it hears if something fails.
  for (const loading of [built, prepared, product]) loading.catch(() => {})

  const answering = Promise.withResolvers<void>()
  registerRendererProtocol(answering.promise)
  await built
  const windows = import("./app/openMainWindows.ts").then(({ openMainWindows }) => openMainWindows())
  windows.catch(() => {})
  const { start: startWork } = await product
  answering.resolve()
  // It takes a tenth of a second. The browser takes longer, and until it is there nobody waits for this process.
  trustSystemCertificates(logger)
  await ready
  startupMetrics.mark("main-ready")
  void startNetLog().catch((error: unknown) => logger.warn("failed to start net log", { error }))
  await windows

  // Until here the first page has needed the whole machine.
  collectAtRest()
  await engine.start()
  startupMetrics.mark("server-ready")
  if (isQuitting()) return
  void engine.connection().catch(tellMissingEngine)
  void startWork().catch((error: unknown) => logger.warn("Vantelo workflow startup reconcile failed", { error }))
}

const prepare = async (
  { logger, userData, testRoot }: OpenedApplication,
  built: Promise<void>,
): Promise<EnginePreparation> => {
  await Promise.all([built, preferAppEnv(userData)])
  if (testRoot) nameTestFolders(testRoot)
  useSystemProxy(logger)
  return (await import("./app/prepareEngine.ts")).prepareEngine(logger)
}

/** With all that pages may ask for. */
const openProduct = async (
  { logger, testRoot }: OpenedApplication,
  engine: Engine,
  preparation: Promise<EnginePreparation>,
) => {
  const prepared = await preparation
  const [{ openProduct: open }, { servePages }, { takeOverSettings }, { tidyStoreFiles }] = await Promise.all([
    import("./app/openProduct.ts"),
    import("./app/servePages.ts"),
    import("./app/takeOverSettings.ts"),
    import("./app/tidyStoreFiles.ts"),
  ])
  if (!testRoot) takeOverSettings(logger)
  await tidyStoreFiles(logger)
  return open(logger, engine, prepared, servePages(engine, prepared.modelSettings))
}

const tellMissingEngine = async (error: unknown) => (await import("./app/startFailure.ts")).tellMissingEngine(error)

const giveUp = async (error: unknown, opened?: OpenedApplication) => {
  process.exitCode = 1
  opened?.logger.error("the application could not start", { error })
  await (await import("./app/startFailure.ts")).tellStartFailure(error)
  if (opened) opened.host.app.quit()
  else process.exit()
}
