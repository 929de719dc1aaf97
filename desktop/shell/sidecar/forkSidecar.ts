import { randomUUID } from "node:crypto"
import { extname, join } from "node:path"
import { ENGINE_MARK, endAbandoned } from "@vantelo/engine/foundation/process/endAbandoned"
import type { Host, UtilityProcess } from "../../host/Host.ts"
import { createSidecarEnv, PAGE_ORIGIN } from "./createSidecarEnv.ts"
import { serializeError } from "./SerializedError.ts"

export const SIDECAR_SERVICE_NAME = "Vantelo agent runtime"

/** Lies beside the code that starts it, as source and when both are bundled. */
export const sidecarScript = join(import.meta.dirname, `sidecar${extname(import.meta.filename)}`)

export interface ForkOptions {
  readonly host: Pick<Host, "app" | "fork" | "pages">
  /** What the engine finds in its environment: the models and their keys, the plugin. */
  readonly tessaretEnvironment: Readonly<Record<string, string>>
  readonly onStdout?: ((text: string) => void) | undefined
  /** Also hears what there is to say about the process itself. */
  readonly onStderr?: ((text: string) => void) | undefined
  /** Called once, whenever and however the process ends. One that was killed has no code. */
  readonly onExit?: ((code: number | undefined) => void) | undefined
}

/** The engine's process, which has not been told anything yet. */
export interface Sidecar {
  readonly process: UtilityProcess
  readonly exited: Promise<number | undefined>
  isRunning(): boolean
}

export const forkSidecar = ({ host, tessaretEnvironment, onStdout, onStderr, onExit }: ForkOptions): Sidecar => {
  const mark = randomUUID()
  const process = host.fork(sidecarScript, {
    serviceName: SIDECAR_SERVICE_NAME,
    env: createSidecarEnv({ ...tessaretEnvironment, [PAGE_ORIGIN]: host.pages.origin, [ENGINE_MARK]: mark }),
  })
  const { promise: exited, resolve: exit } = Promise.withResolvers<number | undefined>()
  let running = true

  const ignoreGone = host.app.on("child-process-gone", ({ name, reason, exitCode }) => {
    if (name !== SIDECAR_SERVICE_NAME) return
    onStderr?.(`utility process gone reason=${reason} exitCode=${exitCode ?? "none"}`)
  })
  process.on("error", (error) => onStderr?.(`utility process error: ${serializeError(error).message}`))
  process.on("stdout", reader(onStdout))
  process.on("stderr", reader(onStderr))
  process.once("exit", (code) => {
    running = false
    ignoreGone()
    // One that was killed could not end its commands.
    if (code === undefined) endAbandoned(mark)
    onExit?.(code)
    exit(code)
  })
  return { process, exited, isRunning: () => running }
}

/** A character may be split between two chunks. */
const reader = (listener: ((text: string) => void) | undefined) => {
  const decoder = new TextDecoder()
  return (chunk: Uint8Array) => listener?.(decoder.decode(chunk, { stream: true }).trimEnd())
}
