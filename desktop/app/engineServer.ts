import { randomUUID } from "node:crypto"
import { setTimeout as pause } from "node:timers/promises"
import { application } from "../shell/application.ts"
import { type Logger, write } from "../shell/logs/runLog.ts"
import {
  createLocalSidecarSupervisor,
  type LocalSidecarSupervisor,
} from "../shell/sidecar/createLocalSidecarSupervisor.ts"
import { spawnLocalServer } from "../shell/sidecar/spawnLocalServer.ts"

const hostname = "127.0.0.1"
const patience = 30_000

/** Stays the same while the application runs. */
const password = randomUUID()

let running: LocalSidecarSupervisor | undefined
let isWanted = true

/**
 * Starts the agent engine in a process of its own, on the spare port if the environment names none. Never fails: windows
 * open without it, and can say what is missing.
 */
export const startEngine = async (logger: Logger, sparePort: number): Promise<void> => {
  try {
    const port = portIn(process.env["TESSARET_PORT"]) ?? sparePort
    logger.log("spawning sidecar", { url: `http://${hostname}:${port}` })
    running = createLocalSidecarSupervisor({ spawn: (...life) => spawnEngine(port, ...life), logger })
    const health = await running.start()
    await Promise.race([health.wait, tooLate()]).catch(report(logger, "sidecar health check failed"))
  } catch (error) {
    report(logger, "failed to start sidecar")(error)
  }
}

/** Whoever quits early ends the start of the engine, which is no failure. */
const report = (logger: Logger, message: string) => (error: unknown) => {
  if (isWanted) logger.error(message, { error })
}

/** Resolves when no engine runs any more. */
export const stopEngine = async (): Promise<void> => {
  isWanted = false
  const engine = running
  running = undefined
  await engine?.stop()
}

/** What no exported log may hold. */
export const engineSecrets = async (): Promise<readonly string[]> => [password]

const spawnEngine = (port: number, onExit: (code: number | undefined) => void, signal: AbortSignal) => {
  const { host, userData } = application()
  return spawnLocalServer(hostname, port, password, {
    host,
    userDataPath: userData,
    tessaretEnvironment: {},
    onStdout: (text) => write("server", "stdout", text),
    onStderr: (text) => write("server", "stderr", text, "warn"),
    onExit(code) {
      write("utility", "sidecar exited", { code }, "warn")
      onExit(code)
    },
    signal,
  })
}

const tooLate = async () => {
  await pause(patience, undefined, { ref: false })
  throw new Error("Local sidecar did not pass the health check within 30 seconds")
}

const portIn = (text = ""): number | undefined => {
  const port = Number.parseInt(text, 10)
  return Number.isNaN(port) ? undefined : port
}
