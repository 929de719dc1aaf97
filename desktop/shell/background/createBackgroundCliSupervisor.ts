import type { Logger } from "../logs/runLog.ts"

export interface ServiceConnection {
  readonly url: string
  readonly username: string
  readonly password: string
}

export interface BackgroundSupervisorOptions {
  readonly initial: ServiceConnection
  /** Where the service answers now, if it does. */
  readonly inspect: () => Promise<string | undefined>
  /** Starts the service. */
  readonly recover: () => Promise<ServiceConnection>
  readonly onConnectionChanged: (connection: ServiceConnection) => void
  readonly logger?: Pick<Logger, "log" | "error">
  /** Repeats a task until the answer is called. */
  readonly schedule?: (task: () => void, intervalMs: number) => () => void
  readonly intervalMs?: number
}

export interface BackgroundSupervisor {
  readonly start: () => void
  /** The service itself goes on. */
  readonly stop: () => void
  readonly checking: () => boolean
  readonly connection: () => ServiceConnection
}

/** Brings the background service back whenever it has gone. */
export const createBackgroundCliSupervisor = ({
  initial,
  inspect,
  recover,
  onConnectionChanged,
  logger,
  schedule = repeat,
  intervalMs = 5_000,
}: BackgroundSupervisorOptions): BackgroundSupervisor => {
  let connection = initial
  let cancel: (() => void) | undefined
  let isStopped = false
  let isChecking = false

  const renew = async () => {
    const url = await inspect()
    if (isStopped || url === connection.url) return
    const next = await recover()
    if (isStopped) return
    const connectionChanged = !sameConnection(connection, next)
    connection = next
    if (connectionChanged) onConnectionChanged(next)
    logger?.log("v2 CLI background service recovered", { connectionChanged, ...placeOf(next.url) })
  }

  const check = async () => {
    if (isChecking || isStopped) return
    isChecking = true
    try {
      await renew()
    } catch (error) {
      // The message may hold what the service was started with.
      const name = error instanceof Error ? error.name : "unknown"
      if (!isStopped) logger?.error("v2 CLI background service recovery failed", { error: name })
    } finally {
      isChecking = false
    }
  }

  return {
    start() {
      if (cancel) throw new Error("Background CLI supervisor is already started")
      cancel = schedule(() => void check(), intervalMs)
    },
    stop() {
      isStopped = true
      cancel?.()
    },
    checking: () => isChecking,
    connection: () => connection,
  }
}

/** What the log may tell of a connection. */
export const placeOf = (url: string | undefined) => {
  const { hostname, port } = URL.parse(url ?? "") ?? {}
  return { url, hostname, port }
}

const sameConnection = (one: ServiceConnection, other: ServiceConnection) =>
  one.url === other.url && one.username === other.username && one.password === other.password

const repeat = (task: () => void, intervalMs: number) => {
  const timer = setInterval(task, intervalMs).unref()
  return () => clearInterval(timer)
}
