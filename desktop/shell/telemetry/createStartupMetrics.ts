import type { VanteloTelemetry } from "./createVanteloTelemetry.ts"

export interface StartupMetricsOptions {
  readonly telemetry: Pick<VanteloTelemetry, "record">
  /** Milliseconds of a clock that never goes back. */
  readonly now?: (() => number) | undefined
}

export interface StartupMetrics {
  /** Ends a segment of the start. Only the first time counts. What ends after the start is recorded at once. */
  mark(segment: string): void
  /** Records all segments and the whole start, once. */
  emit(): void
}

/** Times the start of the application from here on. */
export const createStartupMetrics = ({
  telemetry,
  now = () => performance.now(),
}: StartupMetricsOptions): StartupMetrics => {
  const start = now()
  const segments = new Map<string, number>()
  let previous = start
  let hasEmitted = false

  const record = (stage: string, durationMs: number) =>
    telemetry.record({ operation: "app.startup.segment", stage, durationMs, result: "success" })

  return {
    mark(segment) {
      if (segments.has(segment)) return
      const time = now()
      segments.set(segment, time - previous)
      if (hasEmitted) record(segment, time - previous)
      previous = time
    },
    emit() {
      if (hasEmitted) return
      hasEmitted = true
      for (const [stage, durationMs] of segments) record(stage, durationMs)
      telemetry.record({ operation: "app.startup", durationMs: now() - start, result: "success" })
    },
  }
}
