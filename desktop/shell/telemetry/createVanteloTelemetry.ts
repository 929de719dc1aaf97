import { telemetryErrorCode, type TelemetryEvent, telemetryEventSchema } from "@vantelo/contracts/telemetry"
import { appendFileSync, existsSync, mkdirSync, renameSync, statSync } from "node:fs"
import { join } from "node:path"

export const MAX_EVENT_FILE_BYTES = 5 * 1024 * 1024
export const MAX_ROTATED_FILES = 3

/** What all events of an application have in common. */
export type TelemetryEnvironment = Pick<TelemetryEvent, "appVersion" | "platform" | "arch" | "installationId">

export type TelemetryInput = Omit<TelemetryEvent, keyof TelemetryEnvironment | "occurredAt"> &
  Partial<Pick<TelemetryEvent, "occurredAt">>

export interface VanteloTelemetryOptions {
  readonly environment: () => TelemetryEnvironment
  /** Where the logs of this run lie, once there are any. */
  readonly runDirectory: () => string | undefined
  /** The user's switch. */
  readonly enabled?: (() => boolean) | undefined
  readonly warn?: ((message: string, meta: object) => void) | undefined
  readonly now?: (() => string) | undefined
}

/** Keeps short facts of what happened beside the logs, for support. Nothing is ever sent. */
export interface VanteloTelemetry {
  /** Never fails: a record that can't be kept is dropped. */
  record(input: TelemetryInput): void
  /** The file that records go to now. */
  path(): string | undefined
  readonly enabled: () => boolean
}

export const createVanteloTelemetry = ({
  environment,
  runDirectory,
  enabled = () => true,
  warn = () => {},
  now = () => new Date().toISOString(),
}: VanteloTelemetryOptions): VanteloTelemetry => {
  let hasWarned = false
  const reject = (operation: string) => {
    if (!hasWarned) warn("telemetry event rejected by schema", { operation })
    hasWarned = true
  }

  const append = (folder: string, input: TelemetryInput) => {
    mkdirSync(folder, { recursive: true })
    const event = telemetryEventSchema.safeParse({ ...environment(), ...input, occurredAt: input.occurredAt ?? now() })
    if (!event.success) return reject(input.operation)
    rotateWhenFull(folder)
    appendFileSync(eventFile(folder), `${JSON.stringify(event.data)}\n`)
  }

  return {
    enabled,
    record(input) {
      try {
        const folder = enabled() ? runDirectory() : undefined
        if (folder !== undefined) append(folder, input)
      } catch (error) {
        warn("failed to record telemetry event", { error: error instanceof Error ? error.name : "unknown" })
      }
    },
    path() {
      try {
        const folder = runDirectory()
        if (folder !== undefined) mkdirSync(folder, { recursive: true })
        return folder && eventFile(folder)
      } catch {
        return undefined
      }
    },
  }
}

/** The current file, or the nth of those before it. */
const eventFile = (folder: string, age = 0) => join(folder, age === 0 ? "events.jsonl" : `events.${age}.jsonl`)

const rotateWhenFull = (folder: string) => {
  const size = statSync(eventFile(folder), { throwIfNoEntry: false })?.size ?? 0
  if (size <= MAX_EVENT_FILE_BYTES) return
  for (let age = MAX_ROTATED_FILES - 1; age >= 0; age--) {
    if (existsSync(eventFile(folder, age))) renameSync(eventFile(folder, age), eventFile(folder, age + 1))
  }
}

/** The code as records take it, or undefined if it can't be one. */
export const normalizeErrorCode = (code: string): string | undefined => {
  const normal = code.toUpperCase().replaceAll(/[^A-Z0-9_]/g, "_")
  return telemetryErrorCode.test(normal) ? normal : undefined
}
