import { arch, platform } from "node:process"
import { currentLogRunDirectory, write } from "../shell/logs/runLog.ts"
import { getStore } from "../shell/settings/getStore.ts"
import { DIAGNOSTIC_EVENTS_ENABLED_KEY } from "../shell/settings/settingsKeys.ts"
import { createVanteloTelemetry, normalizeErrorCode } from "../shell/telemetry/createVanteloTelemetry.ts"
import { appVersion } from "./identity.ts"

const knownPlatform = platform === "win32" || platform === "darwin" || platform === "linux" ? platform : "unknown"

/** The user's switch. Settings that can't be read don't turn it off. */
export const isTelemetryEnabled = (): boolean => {
  try {
    return getStore().get(DIAGNOSTIC_EVENTS_ENABLED_KEY) !== false
  } catch {
    return true
  }
}

export const telemetry = createVanteloTelemetry({
  environment: () => ({ appVersion, platform: knownPlatform, arch }),
  runDirectory: currentLogRunDirectory,
  enabled: isTelemetryEnabled,
  warn: (message, meta) => write("telemetry", message, meta, "warn"),
})

/** Records the end of a process that nobody had asked to end. */
export const recordLoss = (operation: string, code: string): void =>
  telemetry.record({ operation, result: "failure", errorCode: normalizeErrorCode(code) ?? "UNKNOWN" })
