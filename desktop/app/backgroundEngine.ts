import { application } from "../shell/application.ts"
import type { BackgroundCli } from "../shell/background/startBackgroundCli.ts"
import type { ServiceConnection } from "../shell/background/createBackgroundCliSupervisor.ts"
import { type Engine, type EngineOptions, noteEngineSecret } from "./engineServer.ts"
import { tellConnection } from "./tellConnection.ts"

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

  const moved = (next: ServiceConnection) => {
    noteEngineSecret(next.password)
    connection = Promise.resolve(next)
    tellConnection(next)
  }

  const stop = async () => service?.stop()

  const renew = async () => {
    await firstStart.promise
    if (!service) throw new Error("The engine has not started")
    const next = await service.renew(await ownEnvironment())
    noteEngineSecret(next.password)
    onStarted()
    return next
  }

  return {
    connection: () => connection,
    stop,
    async start() {
      try {
        logger.log("spawning v2 sidecar")
        const { startBackgroundCli } = await import("../shell/background/startBackgroundCli.ts")
        const { root } = await import("./resolvePresentationRuntime.ts")
        service = await startBackgroundCli(root, logger, await ownEnvironment(), moved)
        if (!isWanted) service.stop()
        noteEngineSecret(service.connection.password)
        firstStart.resolve(service.connection)
        onStarted()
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
