import { expect, it } from "vitest"
import { changed, issuesOf } from "./testing/issuesOf.ts"
import { createWorkflowRunSchema, workflowSnapshotSchema, workflowStepRecordSchema } from "./workflowRun.ts"

const at = "2026-03-01T09:00:00.000Z"

const step = {
  id: "s1",
  runId: "r1",
  stepKey: "prepare-context",
  stepType: "ensure-session",
  stepVersion: 1,
  ordinal: 0,
  status: "PENDING",
  attempt: 0,
  inputDigest: "export:7",
  progress: {},
  createdAt: at,
  updatedAt: at,
}

const failed = { failureCode: "SESSION_DISCONNECTED", failureClass: "TRANSIENT", resumeAction: "AUTO_RETRY" }

it.each([
  ["pending, with what an earlier attempt left", { ...failed, leaseOwner: "w1" }, []],
  [
    "running without a lease",
    { status: "RUNNING", startedAt: at },
    ["leaseOwner: leaseOwner is required", "leaseExpiresAt: leaseExpiresAt is required"],
  ],
  [
    "succeeded without a result",
    { status: "SUCCEEDED" },
    ["outputDigest: outputDigest is required", "completedAt: completedAt is required"],
  ],
  ["waiting for a retry at no set time", { status: "RETRY_WAIT", ...failed }, []],
  [
    "failed without a way on",
    { status: "FAILED_FATAL", ...failed, resumeAction: undefined },
    ["resumeAction: resumeAction is required"],
  ],
  [
    "blocked for an unknown reason",
    { status: "BLOCKED" },
    [
      "failureCode: failureCode is required",
      "failureClass: failureClass is required",
      "resumeAction: resumeAction is required",
    ],
  ],
  ["with a list as its progress", { progress: [] }, ["progress"]],
  ["with null as its progress", { progress: null }, ["progress"]],
  ["with a blank digest", { inputDigest: "  " }, ["inputDigest"]],
  [
    "with an overlong digest and key",
    { inputDigest: "d".repeat(257), stepKey: "k".repeat(161) },
    ["stepKey", "inputDigest"],
  ],
  ["with a field of its own", { mood: 1 }, ["mood"]],
])("a step %s", (_, changes, issues) => {
  expect(issuesOf(workflowStepRecordSchema, changed(step, changes))).toEqual(issues)
})

it("a run is created with at least one step", () => {
  const run = { id: "r1", projectId: "p", routeId: "quick-generation", routeVersion: 1, createdAt: at, steps: [] }
  expect(issuesOf(createWorkflowRunSchema, run)).toEqual(["steps"])
})

it.each([
  ["may count more finished steps than there are", { "progress.completedSteps": 5 }, []],
  ["always says that closing is safe", { canCloseSafely: false }, ["canCloseSafely"]],
  ["tells which actions there are", { actions: undefined }, ["actions"]],
  [
    "tells how a failure goes on",
    { failure: { code: "X", class: "INTERNAL", messageKey: "workflow.failure.X" } },
    ["failure.resumeAction"],
  ],
])("the view of a run %s", (_, changes, issues) => {
  const snapshot = {
    schemaVersion: 1,
    runId: "r1",
    routeId: "quick-generation",
    routeVersion: 1,
    status: "RUNNING",
    progress: { completedPages: 0, totalPages: 3, completedSteps: 0, totalSteps: 3 },
    lastProgressAt: at,
    canCloseSafely: true,
    actions: { cancel: true, retry: false, resume: false, exportDiagnostics: false },
  }
  expect(issuesOf(workflowSnapshotSchema, changed(snapshot, changes))).toEqual(issues)
})
