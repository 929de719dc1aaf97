import { setTimeout as pause } from "node:timers/promises"
import type { Logger } from "../logs/runLog.ts"
import type { SidecarInstance } from "./spawnLocalServer.ts"

export interface SupervisorOptions {
  /**
   * Starts one engine. Has to call `onExit` once when its process ends, and may end a start that is under way when the
   * signal says that the supervisor was stopped.
   */
  readonly spawn: (onExit: (code: number | undefined) => void, signal: AbortSignal) => Promise<SidecarInstance>
  /** Whether the engine answers at the moment. Without it nobody notices one that hangs. */
  readonly isAnswering?: (() => Promise<boolean>) | undefined
  /** Between two such questions. */
  readonly healthIntervalMs?: number | undefined
  readonly logger?: Pick<Logger, "log" | "error"> | undefined
  readonly onEvent?: ((event: SupervisorEvent) => void) | undefined
  /** One attempt to start the engine again for each, after that many milliseconds. */
  readonly retryDelaysMs?: readonly number[] | undefined
  readonly wait?: ((ms: number) => Promise<unknown>) | undefined
}

export type SupervisorEvent =
  | { readonly kind: "exited" | "recovery-exhausted" }
  | { readonly kind: "recovered" | "recovery-failed"; readonly attempt: number }

export interface LocalSidecarSupervisor {
  /** Starts the engine, once. Resolves when its server listens; a failure is not tried again. */
  start(): Promise<SidecarInstance["health"]>
  /** For good: another start takes another supervisor. */
  stop(): Promise<void>
}

/** So often in a row an engine may leave a question unanswered. */
const MOST_SILENCES = 3

/** Keeps one engine running: when its process ends by itself, or hangs, a new one is started. */
export const createLocalSidecarSupervisor = ({
  spawn,
  isAnswering,
  healthIntervalMs = 10_000,
  logger,
  onEvent,
  retryDelaysMs = [0, 1_000, 5_000],
  wait = pause,
}: SupervisorOptions): LocalSidecarSupervisor => {
  const stopping = new AbortController()
  const { signal } = stopping
  let started = false
  let active: SidecarInstance["listener"] | undefined

  const launch = async (): Promise<SidecarInstance> => {
    let listener: SidecarInstance["listener"] | undefined
    const instance = await spawn((code) => {
      // Of a process that failed to start, was stopped or was replaced, nobody needs to know.
      if (listener && listener === active) recoverFrom(code)
    }, signal)
    if (signal.aborted) {
      await instance.listener.stop()
      throw signal.reason
    }
    active = listener = instance.listener
    if (isAnswering) replaceOnceSilent(instance, isAnswering).catch(() => undefined)
    return instance
  }

  /** Its end is unexpected, like any other that nobody has asked for. */
  const replaceOnceSilent = async ({ listener, health }: SidecarInstance, isAnswering: () => Promise<boolean>) => {
    await health.wait
    for (let silences = 0; silences < MOST_SILENCES;) {
      await pause(healthIntervalMs, undefined, { ref: false, signal })
      if (listener !== active) return
      silences = (await isAnswering()) ? 0 : silences + 1
    }
    if (listener !== active) return
    logger?.error("local sidecar does not answer any more")
    await listener.stop()
  }

  const recoverFrom = (code: number | undefined) => {
    active = undefined
    logger?.error("local sidecar exited unexpectedly", { code })
    onEvent?.({ kind: "exited" })
    recover().catch(() => undefined)
  }

  const recover = async () => {
    for (const [index, delay] of retryDelaysMs.entries()) {
      await wait(delay)
      if (signal.aborted) return
      const attempt = index + 1
      const failure = await launch().then(
        () => undefined,
        (error: unknown) => ({ error }),
      )
      if (signal.aborted) return
      if (!failure) return recovered(attempt)
      failed(attempt, failure.error)
    }
    logger?.error("local sidecar recovery exhausted")
    onEvent?.({ kind: "recovery-exhausted" })
  }

  const recovered = (attempt: number) => {
    logger?.log("local sidecar recovered", { attempt })
    onEvent?.({ kind: "recovered", attempt })
  }

  /** Names only the kind of the error: its message may hold a secret of the settings. */
  const failed = (attempt: number, error: unknown) => {
    logger?.error("local sidecar recovery failed", { attempt, error: error instanceof Error ? error.name : "unknown" })
    onEvent?.({ kind: "recovery-failed", attempt })
  }

  return {
    async start() {
      if (started) throw new Error("Local sidecar supervisor is already started")
      started = true
      return (await launch()).health
    },
    async stop() {
      stopping.abort(new Error("Local sidecar supervisor was stopped during startup"))
      const listener = active
      active = undefined
      await listener?.stop()
    },
  }
}
