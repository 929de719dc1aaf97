import { application } from "../shell/application.ts"
import type { BackgroundCli } from "../shell/background/startBackgroundCli.ts"
import type { ServiceConnection } from "../shell/background/createBackgroundCliSupervisor.ts"
import { type Engine, type EngineOptions, noteEngineSecret } from "./engineServer.ts"

/** The engine as a service that outlives the application, and that the next start finds. */
export const createBackgroundEngine = ({ logger, environment, onStarted }: EngineOptions): Engine => {
  const firstStart = Promise.withResolvers<ServiceConnection>()
  let connection = firstStart.promise
  // Whoever asks later hears of the failure then.
  connection.catch(() => {})
  let service: BackgroundCli | undefined
  let isWanted = true

  /** Pages may call it, too. */
  const ownEnvironment = async () => ({
    ...(await environment()),
    TESSARET_SERVER_CORS: application().host.pages.origin,
  })

  const moved = async (next: ServiceConnection) => {
    noteEngineSecret(next.password)
    connection = Promise.resolve(next)
    const { tellConnection } = await import("./tellConnection.ts")
    tellConnection(next)
  }

  const stop = async () => service?.stop()

  const launch = async () => {
    logger.log("spawning v2 sidecar")
    const { startBackgroundCli } = await import("../shell/background/startBackgroundCli.ts")
    const { root } = await import("./resolvePresentationRuntime.ts")
    service = await startBackgroundCli(root, logger, await ownEnvironment(), moved)
    if (!isWanted) service.stop()
    return service.connection
  }

  const renew = async () => {
    // Other settings may be just what the first start was missing.
    await firstStart.promise.catch(() => {})
    const next = await (service ? service.renew(await ownEnvironment()) : launch())
    noteEngineSecret(next.password)
    onStarted()
    return next
  }

  return {
    connection: () => connection,
    stop,
    async start() {
      logger.log("sidecar connection started", { version: "v2" })
      try {
        const first = await launch()
        noteEngineSecret(first.password)
        firstStart.resolve(first)
        onStarted()
        logger.log("loading task finished")
      } catch (error) {
        firstStart.reject(error)
        if (isWanted) logger.error("failed to start sidecar", { error })
      }
    },
    restart() {
      const before = connection
      const renewed = renew()
      // The service goes on as it was if it can't be renewed.
      connection = renewed.catch(() => before)
      connection.catch(() => {})
      return renewed
    },
    end() {
      isWanted = false
      return stop()
    },
  }
}
