import { addAbortListener } from "node:events"
import { setImmediate as nextTurn } from "node:timers/promises"
import { type Sidecar, sidecarScript } from "./forkSidecar.ts"
import { deserializeError } from "./SerializedError.ts"
import type { SidecarReport, StartCommand } from "./sidecarMessages.ts"

export interface StartOptions {
  /** How long the answer may take, in milliseconds. */
  readonly timeout: number
  /** Gives the start up. */
  readonly signal: AbortSignal | undefined
}

/** Has the engine's process start its server. The first thing that happens decides. */
export const startSidecar = async (
  { process, exited, isRunning }: Sidecar,
  command: StartCommand,
  { timeout, signal }: StartOptions,
): Promise<void> => {
  const { promise: ready, resolve, reject } = Promise.withResolvers<void>()
  const ignoreMessages = process.on("message", (message) => {
    const report = message as SidecarReport
    if (report.type === "ready" && isRunning()) resolve()
    if (report.type === "error") reject(deserializeError(report.error))
  })
  void exited.then(async (code) => {
    await lastMessages()
    reject(new Error(`Sidecar exited before ready with code ${code ?? "none"}`))
  })
  const complaint = `Sidecar did not become ready within ${timeout}ms: ${sidecarScript}`
  const impatience = setTimeout(() => reject(new Error(complaint)), timeout)
  using _ = signal && addAbortListener(signal, () => reject(signal.reason))

  process.postMessage(command)
  try {
    await ready
  } finally {
    clearTimeout(impatience)
    ignoreMessages()
  }
}

/** The reason that a process gave for its end can arrive just after the end itself, and tells more. */
const lastMessages = async () => {
  await nextTurn()
  await nextTurn()
}
