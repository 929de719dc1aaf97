import { describe, expect, it } from "vitest"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { SqliteWorkflowPersistence, type StepFailure } from "./SqliteWorkflowPersistence.ts"
import { exampleRun, second } from "./testing/exampleRun.ts"

const open = async (stepKeys = ["one", "two", "three"]) => {
  const storage = temporaryStorage()
  const { id: projectId } = await storage.addProject()
  const store = new SqliteWorkflowPersistence(storage.database)
  const { id: runId } = await store.createRun(exampleRun(projectId, stepKeys))
  const claim = (stepKey: string, owner = "me", at = 1) =>
    store.claimStep({ runId, stepKey, owner, now: second(at), leaseExpiresAt: second(at + 30) })
  const complete = (stepKey: string, at = 5) =>
    store.completeStep({ runId, stepKey, owner: "me", outputDigest: "made", completedAt: second(at) })
  const state = async () => (await store.loadLatestRun(projectId))!
  return { storage, projectId, runId, store, claim, complete, state, [Symbol.dispose]: () => storage[Symbol.dispose]() }
}

const failure = { status: "BLOCKED", failureCode: "X", failureClass: "INTERNAL", resumeAction: "NONE" } as const

describe("a workflow run", () => {
  it("goes through its steps in their order, whatever the order in which they were given", async () => {
    using test = await open()
    const { projectId } = test
    await test.store.requestCancel(test.runId, second(1))
    await test.store.completeCancellation(test.runId, second(1))
    const input = exampleRun(projectId, ["one", "two"], { id: "second" })
    const run = await test.store.createRun({
      ...input,
      steps: input.steps.map((s) => ({ ...s, id: `b${s.id}` })).toReversed(),
    })
    expect(run).toMatchObject({ status: "READY", currentStepKey: "one", resumeStepKey: "one" })
    for (const stepKey of ["one", "two"]) {
      const step = { runId: "second", stepKey, owner: "me" }
      await test.store.claimStep({ ...step, now: second(2), leaseExpiresAt: second(32) })
      await test.store.completeStep({ ...step, outputDigest: "made", completedAt: second(3) })
    }
    const { run: ended } = await test.state()
    expect(ended).toMatchObject({ status: "COMPLETED", completedAt: second(3) })
    expect(ended.currentStepKey).toBeUndefined()
  })

  it("is the only one of its project that isn't over", async () => {
    using test = await open()
    const another = exampleRun(test.projectId, ["one"], { id: "another" })
    await expect(test.store.createRun(another)).rejects.toThrow("UNIQUE")
    expect((await test.store.reconcile(second(1))).map(({ run }) => run.id)).toEqual([test.runId])
  })

  it("is the latest when it began last, also after the clock was set back", async () => {
    using test = await open()
    await test.store.requestCancel(test.runId, second(50))
    await test.store.completeCancellation(test.runId, second(50))
    await test.store.createRun({ ...exampleRun(test.projectId, ["four"], { id: "next" }), createdAt: second(1) })
    expect((await test.state()).run.id).toBe("next")
  })

  it("stays alone with its damage", async () => {
    using test = await open()
    const { id } = await test.storage.addProject()
    const sound = await test.store.createRun(exampleRun(id, ["one"], { id: "sound" }))
    test.storage.database.prepare("UPDATE workflow_steps SET progress_json = '{' WHERE run_id = ?").run(test.runId)
    expect((await test.store.reconcile(second(1))).map(({ run }) => run.id)).toEqual([sound.id])
    await expect(test.state()).rejects.toThrow()
  })

  it("can end early, with a step that has made all", async () => {
    using test = await open()
    await test.claim("one")
    const completion = { runId: test.runId, stepKey: "one", owner: "me", outputDigest: "all", completedAt: second(4) }
    const { run, steps } = await test.store.completeStepAndCancelPending(completion)
    expect(run.status).toBe("COMPLETED")
    expect(steps.map(({ status, completedAt }) => [status, completedAt])).toEqual([
      ["SUCCEEDED", second(4)],
      ["CANCELLED", undefined],
      ["CANCELLED", undefined],
    ])
  })

  it("is cancelled only when that was asked for, and the first request counts", async () => {
    using test = await open()
    await expect(test.store.completeCancellation(test.runId, second(2))).rejects.toThrow("was not requested")
    await test.store.requestCancel(test.runId, second(3))
    expect(await test.store.requestCancel(test.runId, second(4))).toMatchObject({ cancelRequestedAt: second(3) })
    const { run, steps } = await test.store.completeCancellation(test.runId, second(5))
    expect([run.status, ...steps.map(({ status }) => status)]).toEqual(Array(4).fill("CANCELLED"))
    await expect(test.store.requestCancel("nobody", second(1))).rejects.toThrow("Workflow run not found: nobody")
  })

  it("waits for its user, and goes on with the answer", async () => {
    using test = await open()
    await test.claim("one")
    const step = { runId: test.runId, stepKey: "one" }
    await test.store.waitForUser({ ...step, owner: "me", progress: { asked: 1 }, at: second(2) })
    expect(await test.claim("one")).toBeUndefined()
    await test.store.updateWaitingUserProgress({ ...step, progress: { asked: 2 }, at: second(3) })
    await test.store.resumeWaitingUser({ ...step, at: second(4) })
    expect(await test.claim("one")).toMatchObject({ attempt: 2, progress: { asked: 2 } })
    await expect(test.store.resumeWaitingUser({ ...step, at: second(5) })).rejects.toThrow("is not waiting for user")
  })
})

describe("a step", () => {
  it("belongs to one instance until its lease has lapsed", async () => {
    using test = await open()
    expect(await test.claim("one", "me", 0)).toMatchObject({ attempt: 1, startedAt: second(0) })
    expect(await test.claim("one", "me", 5)).toMatchObject({ attempt: 1, leaseExpiresAt: second(35) })
    expect(await test.claim("one", "other", 34)).toBeUndefined()
    expect(await test.claim("one", "other", 35)).toMatchObject({ attempt: 2, startedAt: second(0) })
    const step = { runId: test.runId, stepKey: "one", owner: "me" }
    const lease = { now: second(36), leaseExpiresAt: second(66) }
    await expect(test.store.heartbeat({ ...step, ...lease })).rejects.toThrow(
      expect.objectContaining({ name: "WorkflowStepLeaseError" }),
    )
    await expect(test.complete("one")).rejects.toThrow("is not held by this instance")
  })

  it("can be claimed again after a failure, unless that was fatal", async () => {
    using test = await open()
    const fail = (fields: Partial<StepFailure>) =>
      test.store.failStep({
        runId: test.runId,
        stepKey: "one",
        owner: "me",
        ...failure,
        failedAt: second(2),
        ...fields,
      })
    await test.claim("one")
    const { steps } = await fail({
      status: "RETRY_WAIT",
      nextRetryAt: second(9),
      failureMessage: ` ${"x".repeat(2000)}`,
    })
    expect(steps[0]).toMatchObject({ nextRetryAt: second(9), failureMessage: "x".repeat(1000) })
    expect(await test.claim("one")).toMatchObject({ attempt: 2, failureCode: "X" })
    await fail({ failureMessage: "  " })
    expect(await test.claim("one")).toMatchObject({ attempt: 3 })
    await fail({ status: "FAILED_FATAL" })
    expect(await test.claim("one")).toBeUndefined()
    expect(await test.store.loadActiveRun(test.projectId)).toBeUndefined()
  })

  it("makes progress when it saves some, and not while it only lives", async () => {
    using test = await open()
    await test.claim("one", "me", 1)
    const step = { runId: test.runId, stepKey: "one", owner: "me" }
    await test.store.heartbeat({ ...step, now: second(8), leaseExpiresAt: second(38) })
    expect((await test.state()).run.lastProgressAt).toBe(second(1))
    await test.store.saveProgress({ ...step, progress: { pages: 3 }, now: second(9) })
    expect(await test.state()).toMatchObject({
      run: { lastProgressAt: second(9) },
      steps: [{ progress: { pages: 3 } }, {}, {}],
    })
  })
})
