/** Logs and traces, under every runtime of the engine. */
import { Effect, Layer, Logger, type LogLevel, References } from "effect"
import { Flag } from "../environment/Flag.ts"
import * as Global from "../environment/Global.ts"
import { InstallationChannel } from "../environment/InstallationVersion.ts"
import * as LayerNode from "../service/LayerNode.ts"
import { logFile } from "./logFile.ts"
import { conceal } from "./secrets.ts"
import type { Collector } from "./telemetry.ts"

export interface Options {
  /** Where the log files lie. */
  readonly directory: string
  readonly minimum: LogLevel.LogLevel
  readonly collector?: Collector | undefined
}

/** Takes the place of the loggers that were there before. */
export const layerOf = ({ directory, minimum, collector }: Options): Layer.Layer<never> => {
  const local = logFile(directory)
  const loggers = collector
    ? Effect.map(
        Effect.promise(() => import("./telemetry.ts")),
        ({ telemetry }) => telemetry(collector, local),
      )
    : Effect.succeed(Logger.layer([local]))
  return Layer.merge(Layer.unwrap(loggers), Layer.succeed(References.MinimumLogLevel, minimum))
}

conceal(Flag.TESSARET_SERVER_PASSWORD)

export const layer = layerOf({
  directory: Global.Path.log,
  minimum: InstallationChannel === "local" ? "Debug" : "Info",
  collector: Flag.OTEL_EXPORTER_OTLP_ENDPOINT
    ? { endpoint: Flag.OTEL_EXPORTER_OTLP_ENDPOINT, headers: Flag.OTEL_EXPORTER_OTLP_HEADERS }
    : undefined,
})

export const node = LayerNode.make({ name: "observability", layer, deps: [] })
