import { createStartupMetrics } from "../shell/telemetry/createStartupMetrics.ts"

/**
 * Counts from here on, so this module is among the first to load. What writes the records takes a while to load, and is
 * only needed when the start has ended.
 */
export const startupMetrics = createStartupMetrics({
  telemetry: { record: async (event) => (await import("./telemetry.ts")).telemetry.record(event) },
})
