import { expect, it } from "vitest"
import { telemetryEventSchema } from "./telemetry.ts"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { someId, someTime } from "./testing/samples.ts"

const event = {
  occurredAt: someTime,
  appVersion: "0.1.0",
  platform: "linux",
  arch: "x64",
  operation: "app.startup",
  result: "success",
}

it.each([
  [{}, []],
  [{ projectId: someId.toUpperCase(), durationMs: 12.5 }, []],
  [{ projectId: "Board meeting", workflow: "Beautify" }, ["projectId", "workflow"]],
  [{ operation: "a".repeat(65) }, ["operation"]],
  [{ operation: "opened Plan.pptx", errorCode: "not_found" }, ["operation", "errorCode"]],
  [{ durationMs: -1, message: "File not found" }, ["durationMs", "message"]],
])("nothing that a user wrote gets into the log: %j", (changes, issues) => {
  expect(issuesOf(telemetryEventSchema, changed(event, changes))).toEqual(issues)
})
