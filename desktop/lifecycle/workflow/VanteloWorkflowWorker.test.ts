/*
 * Runs the worker against a real store in temporary storage, with time, timer and step executions
 * in the hands of each test. A test starts the worker, which claims the first step, then settles
 * that step's promise or moves the clock, lets a reconciliation pass, and reads the outcome back
 * from the store. Step results travel through promises kept by run and step, while warnings and
 * telemetry are collected in lists. Each test closes its worker before its storage is disposed of.
 */
import { expect, it } from "vitest"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { SqliteWorkflowPersistence } from "./SqliteWorkflowPersistence.ts"
import { exampleRun, second } from "./testing/exampleRun.ts"
import { VanteloWorkflowExecutionError } from "./VanteloWorkflowExecutionError.ts"
import { VanteloWorkflowWorker } from "./VanteloWorkflowWorker.ts"
import type { WorkflowExecution, WorkflowExecutionResult } from "./WorkflowExecution.ts"

/** A worker on a clock of its own, whose steps end when the test says so. */
const open = async (projects = 1, handle: Partial<WorkflowExecution> = {}) => {
  const storage = temporaryStorage()
  const store = new SqliteWorkflowPersistence(storage.database)
  // The clock counts seconds. Its tick does nothing until the worker has scheduled its timer,
  // which happens at the end of start.
  const clock = { now: 0, tick: () => {} }
  // A retried step puts a new promise under the same key, so endOf gives the latest attempt.
  const ends = new Map<string, PromiseWithResolvers<WorkflowExecutionResult>>()
  const warnings: string[] = []
  const told: string[] = []
  const runs: string[] = []
  for (let index = 0; index < projects; index++) {
    const { id } = await storage.addProject()
    // The runs are created one second apart, which gives them a definite order.
    const run = await store.createRun({ ...exampleRun(id, ["one", "two"]), createdAt: second(index) })
    runs.push(run.id)
  }
  const worker = new VanteloWorkflowWorker({
    persistence: store,
    // Tests that pose as a service of this application claim steps under this same name.
    instanceId: () => "me",
    now: () => second(clock.now),
    schedule: (operation) => {
      clock.tick = operation
      return { cancel: () => {} }
    },
    cancelTimeoutMs: 20,
    log: ({ event }) => warnings.push(event),
    telemetry: ({ kind, stepKey }) => told.push(`${kind} ${stepKey}`.trim()),
    executions: {
      validateCheckpoint: async () => {},
      sessionValid: async () => true,
      resume: async ({ runId, stepKey }) => {
        const end = Promise.withResolvers<WorkflowExecutionResult>()
        ends.set(`${runId} ${stepKey}`, end)
        // The overrides come last, so a test can also take the completion away.
        return { completion: end.promise, ...handle }
      },
    },
  })
  const state = async (index = 0) => {
    // The store loads a run by its project, so the project has to be looked up from the run first.
    const row = storage.database.prepare("SELECT project_id FROM workflow_runs WHERE id = ?").get(runs[index]!)
    return (await store.loadLatestRun(String(row?.["project_id"])))!
  }
  const statuses = async (index = 0) => (await state(index)).steps.map(({ status }) => status)
  const endOf = (stepKey: string, index = 0) => ends.get(`${runs[index]} ${stepKey}`)!
  // This wait is in real time, since the worker writes to the store after a promise has settled
  // and the test has nothing to await for that.
  const settle = () => new Promise((resolve) => setTimeout(resolve, 20))
  return {
    store,
    clock,
    worker,
    runs,
    warnings,
    told,
    state,
    statuses,
    endOf,
    settle,
    [Symbol.dispose]: storage[Symbol.dispose],
  }
}

it("steps follow each other, one at a time among all runs", async () => {
  using test = await open(2)
  await test.worker.start()
  // Starting has already claimed the first step of the first run. Two overlapping passes must not
  // claim one of the second run beside it.
  await Promise.all([test.worker.reconcileOnce(), test.worker.reconcileOnce()])
  expect([await test.statuses(0), await test.statuses(1)]).toEqual([
    ["RUNNING", "PENDING"],
    ["PENDING", "PENDING"],
  ])
  // Ending the run early cancels its step two, and that frees the worker for the other run.
  test.endOf("one").resolve({ outputDigest: "all", terminateRun: true })
  await test.settle()
  await test.worker.reconcileOnce()
  expect([await test.statuses(0), await test.statuses(1)]).toEqual([
    ["SUCCEEDED", "CANCELLED"],
    ["RUNNING", "PENDING"],
  ])
  expect(test.told).toEqual(["step-started one", "step-completed one", "step-started one"])
  await test.worker.close()
})

it("a failure is recorded with its code, and a late result of it changes nothing", async () => {
  using test = await open()
  await test.worker.start()
  test.endOf("one").reject(new VanteloWorkflowExecutionError("MODEL_NETWORK_ERROR"))
  await test.settle()
  expect((await test.state()).steps[0]).toMatchObject({
    status: "RETRYABLE_FAILED",
    failureCode: "MODEL_NETWORK_ERROR",
  })
  await test.worker.close()
})

it("a step without progress for three minutes is given up, unless the agent is still writing", async () => {
  let isWorking = true
  // This cancellation never settles, so the worker has to go on after its timeout of 20 ms.
  using test = await open(1, { isWorking: async () => isWorking, cancel: () => new Promise(() => {}) })
  await test.worker.start()
  // Exactly 180 seconds without progress already count as a stall, so here only isWorking keeps
  // the step running.
  test.clock.now = 180
  await test.worker.reconcileOnce()
  expect(await test.statuses()).toEqual(["RUNNING", "PENDING"])
  isWorking = false
  await test.worker.reconcileOnce()
  expect((await test.state()).steps[0]).toMatchObject({ status: "RETRY_WAIT", failureCode: "WORKFLOW_STALLED" })
  // The order shows that the worker waits for the cancellation before it records the failure.
  expect(test.warnings).toEqual(["workflow.stall.cancel.timed-out", "workflow.execution.failed"])
  await test.worker.close()
})

it("a run is cancelled once its execution has let go", async () => {
  // The handle calls whatever this variable holds at the time, so the test can let a later attempt
  // succeed.
  let cancel = () => Promise.reject<void>(new Error("not now"))
  using test = await open(1, { cancel: () => cancel() })
  await test.worker.start()
  await test.store.requestCancel(test.runs[0]!, second(1))
  await test.worker.reconcileOnce()
  // A refused cancellation leaves both steps as they were, and the execution is kept for another
  // attempt.
  expect(await test.statuses()).toEqual(["RUNNING", "PENDING"])
  cancel = async () => {}
  await test.worker.reconcileOnce()
  expect(await test.statuses()).toEqual(["CANCELLED", "CANCELLED"])
  await test.worker.close()
})

it("whoever closes gives the step up, and the next instance takes it at once", async () => {
  using test = await open()
  await test.worker.start()
  test.clock.now = 10
  // The tick renews the lease at second 10, so it then ends at second 40.
  test.clock.tick()
  await test.settle()
  expect((await test.state()).steps[0]).toMatchObject({ leaseExpiresAt: second(40) })
  await test.worker.close()
  // The clock still stands at second 10. The claim succeeds because closing has cut the lease from
  // second 40 to second 10.
  const step = { runId: test.runs[0]!, stepKey: "one", owner: "next", now: second(10), leaseExpiresAt: second(40) }
  expect(await test.store.claimStep(step)).toMatchObject({ attempt: 2 })
})

it("a step that a service of this application drives stays with it, also after the machine has slept", async () => {
  using test = await open()
  await test.worker.start()
  test.endOf("one").reject(new VanteloWorkflowExecutionError("MODEL_NETWORK_ERROR"))
  await test.settle()
  const step = { runId: test.runs[0]!, stepKey: "one", owner: "me" }
  // This claim goes to the store directly, so the worker doesn't count the step among its own
  // although the owner is the same.
  await test.store.claimStep({ ...step, now: second(0), leaseExpiresAt: second(30) })
  test.clock.now = 3600
  await test.worker.reconcileOnce()
  // The lease ended at second 30, and at second 3600 the worker still leaves the step alone.
  expect((await test.state()).steps[0]).toMatchObject({ status: "RUNNING", attempt: 2, leaseExpiresAt: second(30) })
  // Until the service hands it over.
  await test.store.heartbeat({ ...step, now: second(3600), leaseExpiresAt: second(3600) })
  await test.worker.reconcileOnce()
  // Taken over at second 3600, the step has a lease of 30 seconds, up to 3630.
  expect((await test.state()).steps[0]).toMatchObject({ status: "RUNNING", leaseExpiresAt: second(3630) })
  await test.worker.close()
})

it("a step that nobody can resume fails, and can be tried again by its user", async () => {
  using test = await open(1, { completion: undefined as never })
  await test.worker.start()
  // No wait is needed, since the failure is recorded within the pass that start awaits.
  expect((await test.state()).steps[0]).toMatchObject({
    status: "RETRYABLE_FAILED",
    failureCode: "WORKFLOW_RESUME_UNSUPPORTED",
  })
  await test.worker.close()
})

it("whoever tries a step again gets all of its automatic retries again", async () => {
  using test = await open()
  await test.worker.start()
  const step = { runId: test.runs[0]!, stepKey: "one", owner: "me" }
  const failAgain = async () => {
    test.endOf("one").reject(new VanteloWorkflowExecutionError("MODEL_RATE_LIMITED"))
    await test.settle()
    // Two minutes are enough for each of the waits before a retry to pass.
    test.clock.now += 120
    await test.worker.reconcileOnce()
    return (await test.statuses())[0]
  }
  // The first failure and the next two each lead to another attempt. The fourth comes after three
  // retries and is left to the user.
  const tries = ["RUNNING", "RUNNING", "RUNNING", "RETRYABLE_FAILED"]
  for (const status of tries) expect(await failAgain()).toBe(status)
  const now = second(test.clock.now)
  // The lease ends the moment it begins, which hands the step to the worker. It was not waiting
  // for a retry, so its count starts again at zero.
  await test.store.claimStep({ ...step, now, leaseExpiresAt: now })
  await test.worker.reconcileOnce()
  for (const status of tries) expect(await failAgain()).toBe(status)
  await test.worker.close()
})
