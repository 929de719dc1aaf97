import { addAbortListener } from "node:events"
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
  { process, exited }: Sidecar,
  command: StartCommand,
  { timeout, signal }: StartOptions,
): Promise<void> => {
  const { promise: ready, resolve, reject } = Promise.withResolvers<void>()
  const ignoreMessages = process.on("message", (message) => {
    const report = message as SidecarReport
    if (report.type === "ready") resolve()
    if (report.type === "error") reject(deserializeError(report.error))
  })
  void exited.then((code) => reject(new Error(`Sidecar exited before ready with code ${code ?? "none"}`)))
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
