import type { NativeFillActivity } from "@vantelo/contracts/nativeFill"
import type {
  WorkflowRunStatus,
  WorkflowRunWithSteps,
  WorkflowSnapshot,
  WorkflowStepRecord,
} from "@vantelo/contracts/workflowRun"
import type { GenerationRunOptions } from "../../lifecycle/generation/GenerationWorkflowRunAdapter.ts"
import type { SqliteWorkflowPersistence } from "../../lifecycle/workflow/SqliteWorkflowPersistence.ts"
import { addWorkflowLease } from "../../lifecycle/workflow/VanteloWorkflowWorker.ts"
import { currentStepOf, WorkflowCoordinator } from "../../lifecycle/workflow/WorkflowCoordinator.ts"
import { StaleRevision } from "../../storage/StaleRevision.ts"
import {
  buildNativeFillRoute,
  NATIVE_FILL_ROUTE,
  type NativeFillRouteInput,
  nativeFillStages,
  type NativeFillStepKey,
} from "./nativeFillRoute.ts"

export interface NativeFillRunView {
  readonly activity: NativeFillActivity
  readonly workflow: WorkflowSnapshot
}

/** Nobody hears of its events. */
type NativeFillRunOptions = Omit<GenerationRunOptions, "onEvent">

const GATE = "wait-plan-confirmation"

/** What was made before its user is asked, by the steps that made it. */
export type PlannedDigests = Readonly<Record<(typeof plannedSteps)[number], string>>
const plannedSteps = ["analyze-template", "understand-content", "map-content", "check-plan"] as const

/**
 * The durable run of a native fill. The service does the work and tells of it here, so that a page sees how far it has come,
 * also after a restart.
 */
export class NativeFillWorkflowRun {
  readonly #persistence: SqliteWorkflowPersistence
  readonly #coordinator: WorkflowCoordinator
  readonly #owner: string
  readonly #id: () => string
  readonly #now: () => string

  constructor({ persistence, owner, id, now = () => new Date().toISOString() }: NativeFillRunOptions) {
    this.#persistence = persistence
    this.#coordinator = new WorkflowCoordinator(persistence)
    this.#owner = owner
    this.#id = id
    this.#now = now
  }

  /** Begins a run, unless the project has one that isn't over. */
  async start(input: NativeFillRouteInput): Promise<NativeFillRunView> {
    const { projectId } = input
    const active = await this.#persistence.loadActiveRun(projectId)
    if (active) return this.#view(active)
    const createdAt = this.#now()
    const steps = buildNativeFillRoute(input).map((step) => ({ ...step, id: this.#id() }))
    const identity = { id: this.#id(), projectId, routeId: NATIVE_FILL_ROUTE, routeVersion: 1 }
    await this.#coordinator.createRun({ ...identity, createdAt, steps })
    await this.#claimNext(projectId, createdAt)
    return this.#view(await this.#requireActive(projectId))
  }

  /** The run that isn't over, or else the latest. */
  async load(projectId: string, warningCount?: number): Promise<NativeFillRunView | undefined> {
    const run = await this.#latest(projectId)
    return run?.run.routeId === NATIVE_FILL_ROUTE ? this.#view(run, warningCount) : undefined
  }

  /** Whether the latest run planned with the same deck and the same documents. */
  async hasPlannedWith(input: NativeFillRouteInput): Promise<boolean> {
    const digestIn = (steps: readonly { readonly stepKey: string; readonly inputDigest: string }[] = []) =>
      steps.find(({ stepKey }) => stepKey === "map-content")?.inputDigest
    return digestIn((await this.#latest(input.projectId))?.steps) === digestIn(buildNativeFillRoute(input))
  }

  /** Ends whatever run is left, so that a new one can begin. */
  async end(projectId: string): Promise<void> {
    const active = await this.#persistence.loadActiveRun(projectId)
    if (!active) return
    const at = this.#now()
    await this.#persistence.requestCancel(active.run.id, at)
    await this.#persistence.completeCancellation(active.run.id, at)
  }

  async complete(projectId: string, stepKey: NativeFillStepKey, outputDigest: string): Promise<void> {
    const state = await this.#requireActive(projectId)
    const step = currentStepOf(state)
    if (step?.stepKey !== stepKey || step.status !== "RUNNING") {
      throw new Error("Native fill artifact does not match the current Step")
    }
    const completedAt = this.#now()
    await this.#persistence.completeStep({ ...this.#owned(step), outputDigest, completedAt })
    await this.#claimNext(projectId, completedAt)
  }

  async waitForConfirmation(projectId: string, planRevision: number, warningCount: number): Promise<void> {
    const step = currentStepOf(await this.#requireActive(projectId))
    if (step?.stepKey !== GATE || step.status !== "RUNNING") {
      throw new Error("Native fill workflow is not ready for confirmation")
    }
    const progress = { planRevision, warningCount }
    await this.#persistence.waitForUser({ ...this.#owned(step), progress, at: this.#now() })
  }

  async updateConfirmation(projectId: string, planRevision: number, warningCount: number): Promise<void> {
    const step = currentStepOf(await this.#requireActive(projectId))
    if (!isWaiting(step)) throw new Error("Native fill workflow is not waiting for confirmation")
    const { runId, stepKey } = step
    const progress = { planRevision, warningCount }
    await this.#persistence.updateWaitingUserProgress({ runId, stepKey, progress, at: this.#now() })
  }

  /** Has a run wait for the user again whose plan could not be carried out. A new one takes the place of that which failed. */
  async reopenConfirmation(input: NativeFillRouteInput, digests: PlannedDigests): Promise<void> {
    const { projectId } = input
    const active = await this.#persistence.loadActiveRun(projectId)
    if (active && isWaiting(currentStepOf(active))) return
    await this.end(projectId)
    await this.start(input)
    for (const stepKey of plannedSteps) await this.complete(projectId, stepKey, digests[stepKey])
    await this.waitForConfirmation(projectId, 0, 0)
  }

  async confirm(projectId: string, planRevision: number, outputDigest: string): Promise<void> {
    const step = currentStepOf(await this.#requireActive(projectId))
    if (!isWaiting(step) || step.progress["planRevision"] !== planRevision) {
      throw new StaleRevision("Native fill confirmation is stale")
    }
    const at = this.#now()
    await this.#persistence.resumeWaitingUser({ runId: step.runId, stepKey: step.stepKey, at })
    await this.#claimNext(projectId, at)
    await this.complete(projectId, GATE, outputDigest)
  }

  async saveProgress(projectId: string, progress: Readonly<Record<string, unknown>>): Promise<void> {
    const step = currentStepOf(await this.#requireActive(projectId))
    if (step?.status !== "RUNNING") return
    await this.#persistence.saveProgress({ ...this.#owned(step), progress, now: this.#now() })
  }

  async fail(projectId: string, failureCode: string, message: string): Promise<void> {
    const step = currentStepOf(await this.#requireActive(projectId))
    if (step?.status !== "RUNNING") return
    await this.#coordinator.fail({ ...this.#owned(step), failureCode, message, failedAt: this.#now() })
  }

  /** Gives up the step of an application that has ended. What waits for its user goes on waiting. */
  async abandon(projectId: string): Promise<void> {
    const active = await this.#persistence.loadActiveRun(projectId)
    if (active?.run.routeId !== NATIVE_FILL_ROUTE) return
    await this.#claimNext(projectId, this.#now())
    await this.fail(projectId, "WORKFLOW_RESUME_UNSUPPORTED", "The application ended meanwhile")
  }

  async #claimNext(projectId: string, now: string): Promise<void> {
    const active = await this.#persistence.loadActiveRun(projectId)
    const decision = active && this.#coordinator.nextDecision(active, now)
    if (decision?.kind !== "CLAIM") return
    const lease = { owner: this.#owner, now, leaseExpiresAt: addWorkflowLease(now) }
    await this.#persistence.claimStep({ runId: active!.run.id, stepKey: decision.stepKey, ...lease })
  }

  async #requireActive(projectId: string): Promise<WorkflowRunWithSteps> {
    const active = await this.#persistence.loadActiveRun(projectId)
    if (active?.run.routeId !== NATIVE_FILL_ROUTE) throw new Error("Native fill workflow is not active")
    return active
  }

  async #latest(projectId: string): Promise<WorkflowRunWithSteps | undefined> {
    return (await this.#persistence.loadActiveRun(projectId)) ?? this.#persistence.loadLatestRun(projectId)
  }

  #owned({ runId, stepKey }: WorkflowStepRecord) {
    return { runId, stepKey, owner: this.#owner }
  }

  #view(state: WorkflowRunWithSteps, warningCount = warningsOf(state)): NativeFillRunView {
    const { run, steps } = state
    const step = currentStepOf(state)
    return {
      activity: {
        state: activityStates[run.status],
        ...(step && { stage: stageOf(step.stepKey) }),
        completed: steps.filter(({ status }) => status === "SUCCEEDED").length,
        total: steps.length,
        ...(step?.startedAt && { startedAt: step.startedAt }),
        updatedAt: run.updatedAt,
        warningCount,
      },
      workflow: this.#coordinator.snapshot(state),
    }
  }
}

const activityStates: Readonly<Record<WorkflowRunStatus, NativeFillActivity["state"]>> = {
  READY: "ready",
  RUNNING: "running",
  WAITING_MODEL: "running",
  WAITING_USER: "waiting-user",
  RETRY_WAIT: "retry-wait",
  PAUSED: "paused",
  RETRYABLE_FAILED: "failed",
  BLOCKED: "blocked",
  FAILED_FATAL: "failed",
  COMPLETED: "completed",
  CANCELLED: "cancelled",
}

const isWaiting = (step: WorkflowStepRecord | undefined): step is WorkflowStepRecord =>
  step?.stepKey === GATE && step.status === "WAITING_USER"

const stageOf = (stepKey: string) => {
  if (!Object.hasOwn(nativeFillStages, stepKey)) throw new Error(`Unknown native fill Step: ${stepKey}`)
  return nativeFillStages[stepKey as NativeFillStepKey]
}

/** Of the plan that its user looks at now. */
const warningsOf = ({ steps }: WorkflowRunWithSteps): number => {
  const gate = steps.find(isWaiting)
  return Number(gate?.progress["warningCount"] ?? 0)
}
