import { application } from "../shell/application.ts"
import { scopedLogger } from "../shell/logs/runLog.ts"
import { createWslServersController } from "../shell/wsl/createWslServersController.ts"
import { spawnWslSidecar } from "../shell/wsl/spawnWslSidecar.ts"
import { registerWslIpcHandlers } from "./channels/registerWslIpcHandlers.ts"
import type { Engine } from "./engineServer.ts"

/** On Windows, engines can also run in distributions of WSL. They start once the application's own one has. */
export const openWslServers = (engine: Engine): void => {
  if (process.platform !== "win32") {
    registerWslIpcHandlers(undefined)
    return
  }
  const { host, version } = application()
  const logger = scopedLogger("main")
  const spawn = (distro: string, signal: AbortSignal) => {
    logger.log("spawning wsl sidecar", { distro })
    return spawnWslSidecar(distro, { signal, onLine: (line) => logger.log("wsl sidecar", { distro, ...line }) })
  }
  const controller = createWslServersController(version, spawn, { logger })
  registerWslIpcHandlers(controller)
  host.app.on("will-quit", controller.stopAll)
  void engine
    .connection()
    .then(controller.initialize)
    .catch((error: unknown) => logger.error("wsl server initialization failed", { error }))
}
