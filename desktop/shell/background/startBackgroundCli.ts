import { existsSync } from "node:fs"
import { join } from "node:path"
import { application } from "../application.ts"
import type { Logger } from "../logs/runLog.ts"
import { ENGINE_USERNAME } from "../sidecar/basicAuthorization.ts"
import { checkHealth } from "../sidecar/checkHealth.ts"
import { createBackgroundCliSupervisor, placeOf, type ServiceConnection } from "./createBackgroundCliSupervisor.ts"
import { installCli, programIn, removeOtherCopies } from "./installCli.ts"
import { type CliProgram, runCli, serviceUrl } from "./runCli.ts"

type Environment = Readonly<Record<string, string>>

export interface BackgroundCli {
  readonly connection: ServiceConnection
  /** Has the service take other settings. While an agent works, it keeps those that it has. */
  readonly renew: (environment: Environment) => Promise<ServiceConnection>
  /** Ends the watch. The service goes on, and the next start finds it. */
  readonly stop: () => void
}

/** In milliseconds. An agent's work stands still while the service is gone. */
const healthInterval = 1_000

/** Only the program knows whether the service has to take other settings, but it is too slow to be asked each time. */
const checksPerStatus = 5

/** Finds or starts the engine's service, and watches over it. `root` is where the application's own files begin. */
export const startBackgroundCli = async (
  root: string,
  logger: Logger,
  environment: Environment,
  onConnectionChanged: (connection: ServiceConnection) => void,
): Promise<BackgroundCli> => {
  const { userData } = application()
  const stateHome = join(userData, "tessaret-state")
  const copies = join(userData, "cli")
  const program = await findProgram(root, copies, logger, environment)
  let latest = environment
  const inspect = async (quiet = true) =>
    serviceUrl(await runCli(program, ["service", "status"], logger, { environment: latest, stateHome, quiet }))
  let connection: ServiceConnection
  const startLatest = async () => (connection = await startService(program, stateHome, logger, latest))

  const found = existsSync(stateHome) ? await inspect(false) : undefined
  logger.log("v2 CLI background instance checked", { detected: found !== undefined, ...placeOf(found) })
  const initial = await startLatest()
  const { username, url } = initial
  logger.log("v2 CLI background service ready", { existing: found !== undefined, username, ...placeOf(url) })
  if (application().packaged) {
    const running = await runCli(program, ["service", "get", "program"], logger, { environment, stateHome })
    removeOtherCopies(copies, program, running).catch((error: unknown) =>
      logger.error("older copies of the engine could not be removed", { error }),
    )
  }

  let checks = 0
  const supervisor = createBackgroundCliSupervisor({
    initial,
    async inspect() {
      if (++checks % checksPerStatus === 0) return inspect()
      return (await checkHealth(connection.url, connection.password)) ? connection.url : undefined
    },
    recover: startLatest,
    onConnectionChanged,
    logger,
    intervalMs: healthInterval,
  })
  supervisor.start()
  return {
    connection: initial,
    renew(environment) {
      latest = environment
      return startLatest()
    },
    stop: supervisor.stop,
  }
}

const findProgram = async (
  root: string,
  copies: string,
  logger: Logger,
  environment: Environment,
): Promise<CliProgram> => {
  const { packaged } = application()
  const shipped: CliProgram = packaged ? programIn(root) : [process.execPath, join(root, "engine", "cli", "main.ts")]
  logger.log("v2 CLI executable resolved", { path: shipped.at(-1), packaged })
  const version = await runCli(shipped, ["--version"], logger, { environment })
  return packaged ? installCli(root, copies, version, logger) : shipped
}

export const startService = async (
  program: CliProgram,
  stateHome: string,
  logger: Logger,
  environment: Environment,
): Promise<ServiceConnection> => {
  const options = { environment, stateHome }
  const url = await runCli(program, ["service", "start"], logger, options)
  const password = await runCli(program, ["service", "get", "password"], logger, { ...options, redact: true })
  return { url, username: ENGINE_USERNAME, password }
}
