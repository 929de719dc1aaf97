/*
 * Drives stored workflow runs forward from a timer: each tick renews the leases of the executions
 * held in memory, then reconciles every unfinished run with what the coordinator decides. A
 * claimed step is resumed through the execution port and followed until its promise settles, its
 * lease is lost, it stalls or its run is cancelled. Results count only while their execution is
 * still the one held for its run, so whatever ends an execution takes it out of that map. Much
 * here runs while other calls are waiting, which is why state is checked again after an await.
 * Failures of storage become warnings and the next pass goes on from what is stored.
 */
import type { WorkflowRunWithSteps, WorkflowStepRecord } from "@vantelo/contracts/workflowRun"
import { cancelWorkflowSubscription, WORKFLOW_CANCEL_TIMEOUT_MS } from "./cancelWorkflowSubscription.ts"
import { WorkStopped } from "./ProjectWork.ts"
import type { SqliteWorkflowPersistence } from "./SqliteWorkflowPersistence.ts"
import { VanteloWorkflowExecutionError } from "./VanteloWorkflowExecutionError.ts"
import { isGivenUp, WorkflowCoordinator } from "./WorkflowCoordinator.ts"
import type { WorkflowExecution, WorkflowExecutionPort, WorkflowExecutionResult } from "./WorkflowExecution.ts"
import { lifecycleOf, type WorkflowLifecycleEvent } from "./workflowLifecycle.ts"

/**
 * Three times the heartbeat: a lease taken at second 0 lasts until 30, so the renewal at 10 can
 * fail and the one at 20 still comes in time. Keep it well above the heartbeat.
 */
export const WORKFLOW_LEASE_MS = 30_000
export const WORKFLOW_HEARTBEAT_MS = 10_000
/**
 * Measured from the last progress of the run, not from the renewal of the lease: a step can hold
 * its lease and still be stalled.
 */
export const MATERIAL_PROGRESS_TIMEOUT_MS = 180_000

/** The lease of a step that is claimed or renewed at this time. */
export const addWorkflowLease = (time: string): string => new Date(Date.parse(time) + WORKFLOW_LEASE_MS).toISOString()

export interface WorkflowWarning {
  readonly event: string
  readonly errorType: string
  readonly failureCode?: string
}

export interface WorkflowWorkerOptions {
  readonly persistence: SqliteWorkflowPersistence
  readonly executions: WorkflowExecutionPort
  /** Names this instance of the application to all others on the same database. */
  readonly instanceId: () => string
  /**
   * Gives times that Date.parse can read, since leases and stalls are calculated from them.
   */
  readonly now?: () => string
  readonly schedule?: (operation: () => void, intervalMs: number) => { readonly cancel: () => void }
  readonly cancelTimeoutMs?: number
  readonly log?: (warning: WorkflowWarning) => void
  readonly telemetry?: (event: WorkflowLifecycleEvent) => void
}

/**
 * What is held in memory of a step being executed. The run and step are as they were when the step
 * was claimed, so newer values have to come from the store.
 */
interface LiveExecution {
  readonly run: WorkflowRunWithSteps["run"]
  readonly step: WorkflowStepRecord
  readonly handle: WorkflowExecution
}

/**
 * Keeps the durable runs moving: it takes up what a crash has interrupted, executes one step at a time, renews its lease,
 * and records how it ended.
 */
export class VanteloWorkflowWorker {
  readonly #persistence: SqliteWorkflowPersistence
  readonly #executions: WorkflowExecutionPort
  readonly #coordinator: WorkflowCoordinator
  /**
   * Read once, so that claims, renewals and the release on closing all carry the same name.
   */
  readonly #owner: string
  readonly #now: () => string
  readonly #schedule: NonNullable<WorkflowWorkerOptions["schedule"]>
  readonly #cancelTimeoutMs: number
  readonly #log: (warning: WorkflowWarning) => void
  readonly #telemetry: (event: WorkflowLifecycleEvent) => void
  /**
   * Kept by the id of the run. Results are checked against the very object stored here, so one
   * from a replaced execution is ignored.
   */
  readonly #live = new Map<string, LiveExecution>()
  /** Steps that this worker claimed itself. Others of this instance are driven by whoever claimed them. */
  readonly #claimed = new Set<string>()
  /** How often each step was tried again by itself, since its user or a new start of the application began it. */
  readonly #retries = new Map<string, number>()
  /** One step at a time, also while reconciliations overlap. */
  #claiming = false
  /**
   * Turned off first when closing, so that work still waiting finds out and stops.
   */
  #running = false
  #timer: { readonly cancel: () => void } | undefined

  constructor(options: WorkflowWorkerOptions) {
    this.#persistence = options.persistence
    this.#executions = options.executions
    this.#coordinator = new WorkflowCoordinator(options.persistence)
    this.#owner = options.instanceId()
    this.#now = options.now ?? (() => new Date().toISOString())
    this.#schedule = options.schedule ?? repeat
    this.#cancelTimeoutMs = options.cancelTimeoutMs ?? WORKFLOW_CANCEL_TIMEOUT_MS
    this.#log = options.log ?? (() => {})
    this.#telemetry = options.telemetry ?? (() => {})
  }

  async start(): Promise<void> {
    if (this.#running) return
    this.#running = true
    // The first pass is over before the timer begins, so interrupted steps are taken up without
    // waiting for a heartbeat.
    await this.reconcileOnce()
    // The worker may have been closed during that pass, and a timer begun now would have nobody to
    // cancel it.
    if (this.#running) this.#timer = this.#schedule(() => void this.#tick(), WORKFLOW_HEARTBEAT_MS)
  }

  /** Looks at every run that isn't over, and does what may happen next. Never fails. */
  async reconcileOnce(): Promise<void> {
    if (!this.#running) return
    const now = this.#now()
    await this.#quietly("workflow.reconcile.failed", async () => {
      for (const state of await this.#persistence.reconcile(now)) {
        if (!this.#running) return
        // Each run has its own guard, so that trouble with one doesn't keep the others waiting.
        await this.#quietly("workflow.reconcile.failed", () => this.#reconcileRun(state, now))
      }
    })
  }

  /** Gives up the leases, so that the next start can go on at once. */
  async close(): Promise<void> {
    if (!this.#running) return
    this.#running = false
    this.#timer?.cancel()
    // Copied before the map is emptied, since the leases are given up afterwards. With the map
    // empty, late results are ignored.
    const live = [...this.#live.values()]
    this.#live.clear()
    this.#claimed.clear()
    for (const { run, step } of live) {
      const now = this.#now()
      // A lease that ends at the moment of its renewal has lapsed at once. Otherwise the next
      // start could have to wait up to 30 seconds.
      const lease = { runId: run.id, stepKey: step.stepKey, owner: this.#owner, now, leaseExpiresAt: now }
      await this.#quietly("workflow.checkpoint.failed", () => this.#persistence.heartbeat(lease))
    }
  }

  async #tick(): Promise<void> {
    if (!this.#running) return
    const now = this.#now()
    // Leases are renewed before the runs are looked at, so that after a long pause this worker's
    // own step isn't taken for an abandoned one. The copy leaves out executions that are added
    // meanwhile.
    for (const execution of [...this.#live.values()]) await this.#renew(execution, now)
    await this.reconcileOnce()
  }

  async #renew(execution: LiveExecution, now: string): Promise<void> {
    const { run, step, handle } = execution
    try {
      const lease = { now, leaseExpiresAt: addWorkflowLease(now) }
      await this.#persistence.heartbeat({ runId: run.id, stepKey: step.stepKey, owner: this.#owner, ...lease })
    } catch (error) {
      // Any other error leaves the execution in place, and the next tick tries to renew again.
      if (!isLostLease(error)) return this.#warn("workflow.heartbeat.failed", error)
      // It has ended elsewhere, or another instance has taken it over.
      this.#forget(execution)
      // For a passive execution this is a regular way to end, as it may have no completion to
      // report.
      if (!handle.passive) this.#warn("workflow.execution.stale", error)
    }
  }

  async #reconcileRun(state: WorkflowRunWithSteps, now: string): Promise<void> {
    const { run } = state
    const decision = this.#coordinator.nextDecision(state, now)
    // Comes before the check for a live execution, because a cancellation has to reach a step that
    // is being executed.
    if (decision.kind === "CANCELLED") return this.#cancel(run, now)
    const live = this.#live.get(run.id)
    // The time of progress is taken from the state just read. The run in the live execution is as
    // old as its claim.
    if (live) return this.#failIfStalled(live, run.lastProgressAt, now)
    // A live execution of any run holds back new claims. The flag covers the time between the
    // claim and its entry in the map, when the map alone would let an overlapping pass claim a
    // second step.
    if (decision.kind !== "CLAIM" || this.#live.size > 0 || this.#claiming) return
    const step = state.steps.find(({ stepKey }) => stepKey === decision.stepKey)!
    if (this.#isDrivenElsewhere(step)) return
    this.#claiming = true
    try {
      await this.#claimAndResume(run, step, now)
    } finally {
      this.#claiming = false
    }
  }

  /** After the machine has slept, a lease can have lapsed although its holder, a service of this process, goes on. */
  #isDrivenElsewhere(step: WorkflowStepRecord): boolean {
    const isHeldByService = step.status === "RUNNING" && step.leaseOwner === this.#owner && !this.#claimed.has(step.id)
    return isHeldByService && !isGivenUp(step)
  }

  /**
   * Claims the step, then brings its execution back. From the claim on, an error is recorded as a
   * failure of the step, since nobody else would end it.
   */
  async #claimAndResume(run: LiveExecution["run"], waiting: WorkflowStepRecord, now: string): Promise<void> {
    const { stepKey } = waiting
    const lease = { owner: this.#owner, now, leaseExpiresAt: addWorkflowLease(now) }
    const step = await this.#persistence.claimStep({ runId: run.id, stepKey, ...lease })
    // Without a claim there is nothing to undo: neither the set nor the retry count has been
    // touched.
    if (!step) return
    this.#claimed.add(step.id)
    // Depends on the status before the claim. A step that waited for its retry counts one more, so
    // three automatic retries give 1, 2 and 3, while a step begun in any other way starts at 0.
    this.#retries.set(step.id, waiting.status === "RETRY_WAIT" ? (this.#retries.get(step.id) ?? 0) + 1 : 0)
    try {
      await this.#executions.validateCheckpoint(run)
      const recreateSession = !(await this.#executions.sessionValid(run))
      const handle = await this.#executions.resume({ runId: run.id, stepKey, recreateSession })
      // Without a completion nothing would tell when the step has ended, unless the execution is
      // passive and is expected to end elsewhere.
      if (!handle.completion && !handle.passive) {
        throw new VanteloWorkflowExecutionError("WORKFLOW_RESUME_UNSUPPORTED")
      }
      this.#follow({ run, step, handle })
    } catch (error) {
      await this.#recordFailure(run, step, error)
    }
  }

  #follow(execution: LiveExecution): void {
    const { run, step, handle } = execution
    if (!this.#running) {
      // The worker was closed while the execution was being resumed. Nobody waits for its end any
      // more, and a rejection without a handler could bring the process down.
      handle.completion?.catch(() => {})
      return
    }
    this.#live.set(run.id, execution)
    this.#telemetry(lifecycleOf("step-started", run, step))
    // Both handlers are given at once, so that the second one hears of the execution's own failure
    // and not of an error in #complete.
    handle.completion?.then(
      (result) => this.#complete(execution, result),
      (error: unknown) => this.#fail(execution, error),
    )
  }

  async #complete(execution: LiveExecution, { outputDigest, terminateRun }: WorkflowExecutionResult): Promise<void> {
    const { run, step } = execution
    // It was cancelled, replaced or given up meanwhile.
    if (!this.#isLive(execution)) return
    const completedAt = this.#now()
    const completion = { runId: run.id, stepKey: step.stepKey, owner: this.#owner, outputDigest, completedAt }
    await this.#quietly("workflow.completion.persist.failed", async () => {
      // An execution can end the whole run with its result, and then the steps still pending are
      // cancelled along with it.
      if (terminateRun) await this.#persistence.completeStepAndCancelPending(completion)
      else await this.#persistence.completeStep(completion)
    })
    // Held until the result is written, so that no other step is claimed before that. It must be
    // gone before the reconciliation below, which claims nothing while an execution is live.
    this.#forget(execution)
    this.#telemetry(lifecycleOf("step-completed", run, step, { endedAt: completedAt }))
    // The next step needn't wait for the next tick.
    await this.reconcileOnce()
  }

  async #fail(execution: LiveExecution, error: unknown): Promise<void> {
    if (!this.#isLive(execution)) return
    this.#forget(execution)
    // Whoever stopped it has asked for its cancellation too.
    if (!(error instanceof WorkStopped)) await this.#recordFailure(execution.run, execution.step, error)
  }

  async #failIfStalled(execution: LiveExecution, lastProgressAt: string, now: string): Promise<void> {
    const { run, step, handle } = execution
    // A passive execution is never given up here. For the others the limit itself counts: 179,999
    // ms are still fine and 180,000 are a stall.
    if (handle.passive || Date.parse(now) - Date.parse(lastProgressAt) < MATERIAL_PROGRESS_TIMEOUT_MS) return
    // An execution that can't tell whether it is working, or fails to, counts as idle.
    if (await handle.isWorking?.().catch(() => false)) return
    // Asking took time, in which the step may have ended or its run been cancelled.
    if (!this.#isLive(execution)) return
    // Let go before the cancellation, so that a result or an error it provokes isn't recorded as
    // the end of the step.
    this.#forget(execution)
    try {
      // An execution that doesn't let go in time only causes a warning. The failure is recorded
      // all the same, or the run would hang on it.
      if (handle.cancel) await cancelWorkflowSubscription(handle.cancel, this.#cancelTimeoutMs)
    } catch (error) {
      const isLate = errorTypeOf(error) === "TimeoutError"
      this.#warn(isLate ? "workflow.stall.cancel.timed-out" : "workflow.stall.cancel.failed", error)
    }
    await this.#recordFailure(run, step, new VanteloWorkflowExecutionError("WORKFLOW_STALLED"))
  }

  async #recordFailure(run: LiveExecution["run"], step: WorkflowStepRecord, error: unknown): Promise<void> {
    // An error without a code is stored with the general code and the default message, so its own
    // text doesn't reach the store.
    const { failureCode, message } =
      error instanceof VanteloWorkflowExecutionError ? error : new VanteloWorkflowExecutionError("INTERNAL_ERROR")
    this.#warn("workflow.execution.failed", error, failureCode)
    this.#telemetry(lifecycleOf("run-failed", run, step, { failureCode }))
    const owned = { runId: run.id, stepKey: step.stepKey, owner: this.#owner }
    const retries = this.#retries.get(step.id)
    await this.#quietly("workflow.failure.persist.failed", async () => {
      // The coordinator gets the number of retries so far, and decides with it whether the step
      // waits for another or is left to its user.
      await this.#coordinator.fail({ ...owned, failureCode, message, retries, failedAt: this.#now() })
      // Its user may have a service try it again.
      this.#claimed.delete(step.id)
    })
  }

  /**
   * Has the execution let go before the run is stored as cancelled, so that a cancelled run has no
   * work going on behind it. A run without a live execution here is stored as cancelled right
   * away.
   */
  async #cancel(run: LiveExecution["run"], now: string): Promise<void> {
    const execution = this.#live.get(run.id)
    // Taken out first, so that the rejection a cancellation usually provokes isn't recorded as a
    // failure.
    if (execution) this.#live.delete(run.id)
    try {
      if (execution?.handle.cancel) await cancelWorkflowSubscription(execution.handle.cancel, this.#cancelTimeoutMs)
    } catch (error) {
      // The next reconciliation tries again.
      if (execution && this.#running) this.#live.set(run.id, execution)
      return this.#warn("workflow.cancellation.failed", error)
    }
    this.#telemetry(lifecycleOf("run-cancelled", run, execution?.step, { endedAt: now }))
    await this.#quietly("workflow.cancellation.failed", async () => {
      await this.#persistence.completeCancellation(run.id, now)
    })
  }

  #isLive(execution: LiveExecution): boolean {
    // Compares the object and not just the run, since the same run may meanwhile have a newer
    // execution.
    return this.#running && this.#live.get(execution.run.id) === execution
  }

  #forget(execution: LiveExecution): void {
    // Leaves a newer execution of the same run in place.
    if (this.#live.get(execution.run.id) === execution) this.#live.delete(execution.run.id)
  }

  /**
   * Turns a rejection into a warning, so the caller goes on as if the operation had ended well.
   * Steps that depend on its success belong inside the operation.
   */
  async #quietly(event: string, operation: () => Promise<void>): Promise<void> {
    await operation().catch((error: unknown) => this.#warn(event, error))
  }

  #warn(event: string, error: unknown, failureCode?: string): void {
    // The log gets the kind of the error and not its message, and a code only where there is one.
    this.#log({ event, errorType: errorTypeOf(error), ...(failureCode && { failureCode }) })
  }
}

/** A timer that doesn't keep the process alive. */
export const repeat = (operation: () => void, intervalMs: number) => {
  const timer = setInterval(operation, intervalMs).unref()
  return { cancel: () => clearInterval(timer) }
}

/**
 * Recognised by its name, so renaming that error would make each lost lease look like a passing
 * failure of the heartbeat.
 */
const isLostLease = (error: unknown) => errorTypeOf(error) === "WorkflowStepLeaseError"

/** The name of an error, which tells its kind and none of its user's secrets. */
export const workflowExecutionErrorType = (error: unknown): string =>
  error instanceof Error && error.name ? error.name : "UnknownError"

const errorTypeOf = workflowExecutionErrorType
