import { randomUUID } from "node:crypto"
import { setTimeout as pause } from "node:timers/promises"
import type { ServerReadyData } from "@vantelo/contracts/sidecarConnection"
import { application } from "../shell/application.ts"
import { type Logger, write } from "../shell/logs/runLog.ts"
import { isFree } from "../shell/system/freePort.ts"
import { checkHealth } from "../shell/sidecar/checkHealth.ts"
import { ENGINE_USERNAME } from "../shell/sidecar/basicAuthorization.ts"
import {
  createLocalSidecarSupervisor,
  type LocalSidecarSupervisor,
  type SupervisorEvent,
} from "../shell/sidecar/createLocalSidecarSupervisor.ts"
import { type SidecarInstance, spawnLocalServer } from "../shell/sidecar/spawnLocalServer.ts"

const hostname = "127.0.0.1"
const patience = 30_000

/** In milliseconds, before each attempt to bring the engine back. */
const restartDelays = [0, 1_000, 5_000]

/** Stays the same while the application runs. */
const password = randomUUID()

export interface EngineOptions {
  readonly logger: Logger
  /** Finds a port, if the environment names none. */
  readonly freePort: () => Promise<number>
  /** What the engine finds in its environment. Each start asks anew, and waits. */
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  readonly onEvent: (event: SupervisorEvent) => void
  /** The engine runs with the environment of now. */
  readonly onStarted: () => void
}

/** The agent engine, in a process of its own. */
export interface Engine {
  /** Never fails: windows open without the engine, and can say what is missing. Waits until it is well. */
  readonly start: () => Promise<void>
  /** How to reach it, as soon as it has started. Fails if it couldn't. */
  readonly connection: () => Promise<ServerReadyData>
  /** Starts it anew, at the same address unless somebody has taken that. */
  readonly restart: () => Promise<ServerReadyData>
  readonly stop: () => Promise<void>
  /** For good: nothing starts any more. */
  readonly end: () => Promise<void>
}

const secrets = new Set<string>([password])

/** What no exported log may hold. */
export const engineSecrets = (): readonly string[] => [...secrets]

export const noteEngineSecret = (secret: string): void => void secrets.add(secret)

/** Whether the engine runs as a service that outlives the application. It has no presentation tools then. */
export const runsInBackground = process.env["TESSARET_SIDECAR_V2"] === "1"

export const createEngine = ({ logger, freePort, environment, onEvent, onStarted }: EngineOptions): Engine => {
  let port = 0
  const server = () => ({ url: `http://${hostname}:${port}`, username: ENGINE_USERNAME, password })
  const firstStart = Promise.withResolvers<ServerReadyData>()
  let connection = firstStart.promise
  // Whoever asks later hears of the failure then.
  connection.catch(() => {})
  const started = Promise.withResolvers<void>()
  let running: LocalSidecarSupervisor | undefined
  let isWanted = true

  const spawn = async (onExit: (code: number | undefined) => void, signal: AbortSignal) => {
    const variables = await environment()
    // Somebody may have taken it while no engine ran.
    if (!isPortGiven() && !(await isFree(port))) port = await freePort()
    return spawnEngine(port, variables, onExit, signal)
  }

  const hear = (event: SupervisorEvent) => {
    if (event.kind === "recovered") connection = Promise.resolve(server())
    onEvent(event)
  }

  const launch = () => {
    if (!isWanted) throw new Error("The application is quitting")
    const isAnswering = () => checkHealth(server().url, password)
    running = createLocalSidecarSupervisor({ spawn, isAnswering, logger, onEvent: hear })
    return running.start()
  }

  /** Another process may take a port after it was found free, or the system may end the engine for want of memory. */
  const launchFirst = async (end = Date.now() + patience, attempts = 3): Promise<SidecarInstance["health"]> => {
    port = portIn(process.env["TESSARET_PORT"]) ?? (await freePort())
    logger.log("spawning sidecar", { url: server().url })
    try {
      return await launch()
    } catch (error) {
      if (attempts === 1 || Date.now() > end || !running) throw error
      logger.log("the engine did not start, and is started again", { error })
      return launchFirst(end, attempts - 1)
    }
  }

  const stop = async () => {
    const stopped = running
    running = undefined
    await stopped?.stop()
  }

  /** Whoever quits early ends the start of the engine, which is no failure. */
  const report = (message: string, error: unknown) => {
    if (isWanted) logger.error(message, { error })
  }

  const start = async () => {
    logger.log("sidecar connection started", { version: "v1" })
    try {
      const health = await launchFirst()
      firstStart.resolve(server())
      await healthy(health).catch((error: unknown) => report("sidecar health check failed", error))
      onStarted()
      logger.log("loading task finished")
    } catch (error) {
      firstStart.reject(error)
      report("failed to start sidecar", error)
    } finally {
      started.resolve()
    }
  }

  const startAnew = async () => {
    // Whoever waits for the first start would hear that it has failed.
    await started.promise
    logger.log("restarting local sidecar to apply the model configuration")
    await stop()
    let failure: unknown
    for (const delay of restartDelays) {
      await pause(delay)
      const health = await launch()
      try {
        await healthy(health)
        onStarted()
        return server()
      } catch (error) {
        failure = error
        await stop()
      }
    }
    throw failure
  }

  return {
    connection: () => connection,
    stop,
    start,
    restart() {
      // Whoever asks meanwhile waits for it.
      connection = startAnew()
      connection.catch(() => {})
      return connection
    },
    end() {
      isWanted = false
      return stop()
    },
  }
}

const spawnEngine = (
  port: number,
  tessaretEnvironment: Readonly<Record<string, string>>,
  onExit: (code: number | undefined) => void,
  signal: AbortSignal,
) => {
  const { host, userData } = application()
  return spawnLocalServer(hostname, port, password, {
    host,
    userDataPath: userData,
    tessaretEnvironment,
    onStdout: (text) => write("server", "stdout", text),
    onStderr: (text) => write("server", "stderr", text, "warn"),
    onExit(code) {
      write("utility", "sidecar exited", { code }, "warn")
      onExit(code)
    },
    signal,
  })
}

const healthy = (health: SidecarInstance["health"]) => Promise.race([health.wait, tooLate()])

const tooLate = async () => {
  await pause(patience, undefined, { ref: false })
  throw new Error("Local sidecar did not pass the health check within 30 seconds")
}

const isPortGiven = () => portIn(process.env["TESSARET_PORT"]) !== undefined

const portIn = (text = ""): number | undefined => {
  const port = Number.parseInt(text, 10)
  return Number.isNaN(port) ? undefined : port
}
