import { arch, platform } from "node:process"
import { currentLogRunDirectory, write } from "../shell/logs/runLog.ts"
import { getStore } from "../shell/settings/getStore.ts"
import { DIAGNOSTIC_EVENTS_ENABLED_KEY } from "../shell/settings/settingsKeys.ts"
import { createStartupMetrics } from "../shell/telemetry/createStartupMetrics.ts"
import { createVanteloTelemetry } from "../shell/telemetry/createVanteloTelemetry.ts"
import { appVersion } from "./identity.ts"

const knownPlatform = platform === "win32" || platform === "darwin" || platform === "linux" ? platform : "unknown"

/** The user's switch. Settings that can't be read don't turn it off. */
const isEnabled = () => {
  try {
    return getStore().get(DIAGNOSTIC_EVENTS_ENABLED_KEY) !== false
  } catch {
    return true
  }
}

export const telemetry = createVanteloTelemetry({
  environment: () => ({ appVersion, platform: knownPlatform, arch }),
  runDirectory: currentLogRunDirectory,
  enabled: isEnabled,
  warn: (message, meta) => write("telemetry", message, meta, "warn"),
})

/** Counts from here on, so this module is among the first to load. */
export const startupMetrics = createStartupMetrics({ telemetry })
