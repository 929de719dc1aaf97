/*
 * Checks the telemetry modules through their public functions, with a fixed clock and temporary
 * folders in place of real ones. The first three tests write real files: each record passes from
 * the switch and the run directory through the schema and the rotation to `events.jsonl`, which is
 * read back here. The last two replace the recorder with a callback that collects its inputs, so
 * they see what startup metrics and workflow events hand over before any schema is applied.
 */
import { existsSync, mkdirSync, readFileSync, truncateSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { createStartupMetrics } from "./createStartupMetrics.ts"
import {
  createVanteloTelemetry,
  MAX_EVENT_FILE_BYTES,
  normalizeErrorCode,
  type VanteloTelemetryOptions,
} from "./createVanteloTelemetry.ts"
import { workflowTelemetryRecorder, workflowWarningEvent } from "./workflowTelemetry.ts"

const occurredAt = "2026-09-12T10:00:00.000Z"
const environment = { appVersion: "0.1.0", platform: "linux", arch: "x64" } as const

/**
 * The given options are spread last, so a test can replace any default, such as `enabled`.
 * Warnings are collected as argument lists, which lets a test check their number, text and details
 * together.
 */
const telemetryIn = (folder: string | undefined, options: Partial<VanteloTelemetryOptions> = {}) => {
  const warnings: unknown[][] = []
  const telemetry = createVanteloTelemetry({
    environment: () => environment,
    runDirectory: () => folder,
    warn: (...warning) => void warnings.push(warning),
    now: () => occurredAt,
    ...options,
  })
  return { telemetry, warnings }
}

/**
 * The final line break has to go before the split, or the last piece would be an empty string,
 * which `JSON.parse` refuses.
 */
const eventsIn = (folder: string, name = "events.jsonl") =>
  readFileSync(join(folder, name), "utf8")
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line) as object)

it("a record is one line, and what breaks the rules is dropped with a single warning", () => {
  using folder = temporaryFolder()
  // This folder doesn't exist yet, so the first record also shows that it is created on demand.
  const run = join(folder.path, "run")
  const { telemetry, warnings } = telemetryIn(run)
  // An undefined field passes the schema and vanishes in `JSON.stringify`, so the line read back
  // has no `errorCode`.
  telemetry.record({ operation: "diagnostics.export", result: "success", errorCode: undefined })
  const written = { operation: "opened Plan.pptx", result: "success" } as const
  telemetry.record(written)
  // The operation is fine this time, but the extra field gets the record refused. Spreading it
  // from an object of its own keeps TypeScript from objecting to the unknown property. No second
  // warning follows, because one recorder reports a schema rejection once.
  telemetry.record({ ...written, operation: "open", ...{ file: "Plan.pptx" } })
  expect(eventsIn(run)).toEqual([{ ...environment, occurredAt, operation: "diagnostics.export", result: "success" }])
  expect(warnings).toEqual([["telemetry event rejected by schema", { operation: "opened Plan.pptx" }]])
  expect(telemetry.path()).toBe(join(run, "events.jsonl"))
})

it("recording never fails, and does nothing when switched off or before there are logs", () => {
  using folder = temporaryFolder()
  const event = { operation: "open", result: "success" } as const
  const off = telemetryIn(folder.path, { enabled: () => false })
  // The schema would refuse this name and cause a warning. That none arrives shows that the switch
  // is asked before the event is looked at.
  off.telemetry.record({ ...event, operation: "no operation" })
  telemetryIn(undefined).telemetry.record(event)
  expect(off.warnings).toEqual([])
  expect(existsSync(join(folder.path, "events.jsonl"))).toBe(false)

  // A folder in the place of the file makes the append throw. `record` catches that and passes on
  // the error's name alone, without its message.
  mkdirSync(join(folder.path, "events.jsonl"))
  const { telemetry, warnings } = telemetryIn(folder.path)
  telemetry.record(event)
  expect(warnings).toEqual([["failed to record telemetry event", { error: "Error" }]])
})

it("a full file moves on, and the oldest of four disappears", () => {
  using folder = temporaryFolder()
  for (const name of ["events", "events.1", "events.2", "events.3"]) {
    // Each file holds its own name as a JSON string, so its content tells later where it came
    // from.
    writeFileSync(join(folder.path, `${name}.jsonl`), `"${name}"\n`)
  }
  // One byte over the limit, since a file of exactly the limit is still appended to.
  truncateSync(join(folder.path, "events.jsonl"), MAX_EVENT_FILE_BYTES + 1)
  telemetryIn(folder.path).telemetry.record({ operation: "open", result: "success" })
  expect(eventsIn(folder.path)).toHaveLength(1)
  expect(readFileSync(join(folder.path, "events.1.jsonl")).length).toBe(MAX_EVENT_FILE_BYTES + 1)
  // Renaming runs from the oldest to the newest: 2 becomes 3 and replaces it, then 1 becomes 2,
  // and the current file becomes 1. The other direction would overwrite files that had yet to
  // move.
  expect(eventsIn(folder.path, "events.3.jsonl")).toEqual(["events.2"])
})

it("the start is timed from mark to mark, and told once, with what ends later", () => {
  const records: object[] = []
  // One reading for each call that counts: creation at 100, the marks at 130 and 180, `emit` at
  // 200 and the late mark at 999. The repeated `mark` and `emit` return before they read the
  // clock; otherwise the later durations would shift.
  const times = [100, 130, 180, 200, 999]
  const metrics = createStartupMetrics({
    telemetry: { record: (input) => void records.push(input) },
    now: () => times.shift() ?? Number.NaN,
  })
  metrics.mark("main-ready")
  metrics.mark("main-ready")
  metrics.mark("renderer-ready")
  metrics.emit()
  metrics.emit()
  // Measured from the mark before it, not from `emit`: 999 - 180 = 819.
  metrics.mark("server-ready")
  expect(records).toEqual([
    { operation: "app.startup.segment", stage: "main-ready", durationMs: 30, result: "success" },
    { operation: "app.startup.segment", stage: "renderer-ready", durationMs: 50, result: "success" },
    { operation: "app.startup", durationMs: 100, result: "success" },
    { operation: "app.startup.segment", stage: "server-ready", durationMs: 819, result: "success" },
  ])
})

it("a workflow's life and its warnings become records", () => {
  const records: object[] = []
  const recorder = workflowTelemetryRecorder({ record: (input) => void records.push(input) })
  const run = { routeId: "quick-generation", stepKey: "ensure-session", projectId: "3f" }
  recorder({ ...run, kind: "run-failed", failureCode: "session-disconnected" })
  // An empty failure code can't be normalized and becomes undefined, which `toEqual` treats like a
  // missing field.
  recorder({ ...run, kind: "run-cancelled", durationMs: 5, failureCode: "" })
  recorder({ ...run, kind: "run-cancelled", stepKey: "" })
  const common = { workflow: "quick-generation", stage: "ensure-session", projectId: "3f" }
  expect(records).toEqual([
    { ...common, operation: "workflow.run.failed", result: "failure", errorCode: "SESSION_DISCONNECTED" },
    { ...common, operation: "workflow.run.cancelled", result: "cancelled", durationMs: 5 },
    { ...common, stage: undefined, operation: "workflow.run.cancelled", result: "cancelled" },
  ])
  // A code of 65 characters is left out, but the warning itself still becomes a record.
  expect(workflowWarningEvent({ event: "workflow.heartbeat.failed", failureCode: "x".repeat(65) })).toEqual({
    operation: "workflow.heartbeat.failed",
    result: "failure",
  })
  // The name is read from `event`, so a warning that carries it in `type` gives no record.
  expect(workflowWarningEvent({ type: "template.compatibility.item-failed" })).toBeUndefined()
  expect(normalizeErrorCode("Utility")).toBe("UTILITY")
})
