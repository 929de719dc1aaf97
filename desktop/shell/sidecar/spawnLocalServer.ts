import { setTimeout as pause } from "node:timers/promises"
import { checkHealth } from "./checkHealth.ts"
import { type ForkOptions, forkSidecar, type Sidecar } from "./forkSidecar.ts"
import { startSidecar } from "./startSidecar.ts"

export const SIDECAR_START_STALL_TIMEOUT = 60_000
export const SIDECAR_STOP_TIMEOUT = 6_000

const healthInterval = 100

export interface SpawnOptions extends ForkOptions {
  /** The application's own folder. The engine keeps its state there unless the environment names another place. */
  readonly userDataPath: string
  /** Ends a start that nobody waits for any more, and its process. */
  readonly signal?: AbortSignal | undefined
  readonly startTimeout?: number | undefined
  readonly stopTimeout?: number | undefined
}

/** A running engine. */
export interface SidecarInstance {
  readonly listener: {
    /** Resolves when the process has ended, or was killed because it didn't. Never fails. */
    stop(): Promise<void>
  }
  readonly health: {
    /** Resolves when the server passes its first health check, and fails if the process ends before. */
    readonly wait: Promise<void>
  }
}

/**
 * Starts the engine's server in a process of its own. Resolves when it listens. A start that fails leaves no process
 * behind, and nothing here tries again.
 */
export const spawnLocalServer = async (
  hostname: string,
  port: number,
  password: string,
  options: SpawnOptions,
): Promise<SidecarInstance> => {
  const {
    userDataPath,
    signal,
    startTimeout = SIDECAR_START_STALL_TIMEOUT,
    stopTimeout = SIDECAR_STOP_TIMEOUT,
  } = options
  signal?.throwIfAborted()
  const sidecar = forkSidecar(options)
  try {
    const command = { type: "start", hostname, port, password, userDataPath } as const
    await startSidecar(sidecar, command, { timeout: startTimeout, signal })
  } catch (error) {
    if (sidecar.isRunning()) sidecar.process.kill()
    throw error
  }
  const healthy = untilHealthy(sidecar, `http://${hostname}:${port}`, password)
  // Not everyone waits for it, and an unhandled failure would end the application.
  healthy.catch(() => undefined)
  let stopped: Promise<void> | undefined
  return {
    listener: { stop: () => (stopped ??= stopSidecar(sidecar, stopTimeout)) },
    health: { wait: healthy },
  }
}

const untilHealthy = async ({ exited, isRunning }: Sidecar, url: string, password: string): Promise<void> => {
  const failure = exited.then((code) => {
    throw new Error(`Sidecar exited before health check passed with code ${code ?? "none"}`)
  })
  const success = async () => {
    do await pause(healthInterval)
    while (isRunning() && !(await checkHealth(url, password)))
  }
  await Promise.race([failure, success()])
}

const stopSidecar = async ({ process, exited, isRunning }: Sidecar, timeout: number): Promise<void> => {
  if (!isRunning()) return
  process.postMessage({ type: "stop" })
  const { promise: killed, resolve } = Promise.withResolvers<void>()
  const impatience = setTimeout(() => {
    process.kill()
    resolve()
  }, timeout)
  await Promise.race([exited, killed])
  clearTimeout(impatience)
}
