import type { WorkflowRunStatus, WorkflowRunWithSteps, WorkflowStepRecord } from "@vantelo/contracts/workflowRun"
import { expect, it } from "vitest"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { SqliteWorkflowPersistence } from "./SqliteWorkflowPersistence.ts"
import { exampleRun, second } from "./testing/exampleRun.ts"
import { WorkflowCoordinator } from "./WorkflowCoordinator.ts"

const stored = async (stepKeys = ["generate-page:P01", "quality-check"]) => {
  const storage = temporaryStorage()
  const { id } = await storage.addProject()
  const store = new SqliteWorkflowPersistence(storage.database)
  const coordinator = new WorkflowCoordinator(store)
  const run = await coordinator.createRun(exampleRun(id, stepKeys))
  const state = async () => (await store.loadLatestRun(id))!
  return { store, coordinator, runId: run.id, state, [Symbol.dispose]: () => storage[Symbol.dispose]() }
}

const lease = { leaseOwner: "me", leaseExpiresAt: second(10), startedAt: second(0) }
const failure = { failureCode: "WORKFLOW_STALLED", failureClass: "TRANSIENT", resumeAction: "AUTO_RETRY" } as const
const done = { outputDigest: "made", completedAt: second(1) }

it.each<[WorkflowRunStatus, Partial<WorkflowStepRecord>, number, object]>([
  ["READY", { status: "PENDING" }, 0, { kind: "CLAIM", stepKey: "generate-page:P01" }],
  ["RUNNING", { status: "RUNNING", ...lease }, 9, { kind: "WAIT", reason: "LEASE_ACTIVE" }],
  ["RUNNING", { status: "RUNNING", ...lease }, 10, { kind: "CLAIM", stepKey: "generate-page:P01" }],
  [
    "RUNNING",
    { status: "RUNNING", ...lease, heartbeatAt: second(10) },
    0,
    { kind: "CLAIM", stepKey: "generate-page:P01" },
  ],
  [
    "RETRY_WAIT",
    { status: "RETRY_WAIT", ...failure, nextRetryAt: second(5) },
    4,
    { kind: "WAIT", reason: "RETRY_DELAY" },
  ],
  [
    "RETRY_WAIT",
    { status: "RETRY_WAIT", ...failure, nextRetryAt: second(5) },
    5,
    { kind: "CLAIM", stepKey: "generate-page:P01" },
  ],
  ["RETRYABLE_FAILED", { status: "RETRYABLE_FAILED", ...failure }, 99, { kind: "WAIT", reason: "USER_ACTION" }],
  ["READY", { status: "SUCCEEDED", ...done }, 0, { kind: "CLAIM", stepKey: "quality-check" }],
])("a run in the state %s whose step is %o at second %i leads to %o", async (status, fields, at, expected) => {
  using test = await stored()
  const { run, steps } = await test.state()
  const state: WorkflowRunWithSteps = { run: { ...run, status }, steps: [{ ...steps[0]!, ...fields }, steps[1]!] }
  expect(test.coordinator.nextDecision(state, second(at))).toEqual(expected)
  const cancelled = { ...state, run: { ...state.run, cancelRequestedAt: second(0) } }
  expect(test.coordinator.nextDecision(cancelled, second(at))).toEqual({ kind: "CANCELLED" })
})

it("an automatic failure is tried again after longer and longer pauses, and in the end by the user", async () => {
  using test = await stored()
  const outcomes: unknown[] = []
  for (let retries = 0; retries <= 3; retries++) {
    const step = { runId: test.runId, stepKey: "generate-page:P01", owner: "me" }
    await test.store.claimStep({ ...step, now: second(0), leaseExpiresAt: second(30) })
    const details = { failureCode: "WORKFLOW_STALLED", message: "no news", failedAt: second(0) }
    const { run, steps } = await test.coordinator.fail({ ...step, retries, ...details })
    outcomes.push([run.status, steps[0]?.nextRetryAt, steps[0]?.resumeAction])
  }
  expect(outcomes).toEqual([
    ["RETRY_WAIT", second(5), "AUTO_RETRY"],
    ["RETRY_WAIT", second(30), "AUTO_RETRY"],
    ["RETRY_WAIT", second(120), "AUTO_RETRY"],
    ["RETRYABLE_FAILED", undefined, "RETRY_STEP"],
  ])
})

it.each([
  ["MODEL_NETWORK_ERROR", "RETRYABLE_FAILED", { cancel: false, retry: true, resume: false, exportDiagnostics: false }],
  ["RUNTIME_UNAVAILABLE", "BLOCKED", { cancel: false, retry: false, resume: true, exportDiagnostics: false }],
  ["ARTIFACT_DIGEST_MISMATCH", "FAILED_FATAL", { cancel: false, retry: false, resume: false, exportDiagnostics: true }],
  ["NOBODY_KNOWS_IT", "RETRYABLE_FAILED", { cancel: false, retry: true, resume: false, exportDiagnostics: false }],
])("after %s the page shows %s and offers what leads out of it", async (failureCode, status, actions) => {
  using test = await stored()
  const step = { runId: test.runId, stepKey: "generate-page:P01", owner: "me" }
  await test.store.claimStep({ ...step, now: second(0), leaseExpiresAt: second(30) })
  const state = await test.coordinator.fail({ ...step, failureCode, message: "no", failedAt: second(1) })
  const code = failureCode === "NOBODY_KNOWS_IT" ? "INTERNAL_ERROR" : failureCode
  expect(test.coordinator.snapshot(state)).toMatchObject({
    status,
    actions,
    currentStep: { key: "generate-page:P01", type: "generate-page", attempt: 1 },
    progress: { completedPages: 0, totalPages: 1, completedSteps: 0, totalSteps: 2 },
    failure: { code, messageKey: `workflow.failure.${code}` },
  })
})

it("only known routes have runs", async () => {
  using test = await stored()
  const { run } = await test.state()
  const input = exampleRun(run.projectId, ["one"], { routeId: "toString" })
  await expect(test.coordinator.createRun(input)).rejects.toThrow("toString version 1 is not known")
})
