import { setTimeout as pause } from "node:timers/promises"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QuickGenerationActivity } from "@vantelo/contracts/quickGeneration"
import type {
  CreateWorkflowStep,
  WorkflowRunRecord,
  WorkflowRunWithSteps,
  WorkflowSnapshot,
  WorkflowStepRecord,
} from "@vantelo/contracts/workflowRun"
import type { SqliteWorkflowPersistence, StepFailure } from "../workflow/SqliteWorkflowPersistence.ts"
import { addWorkflowLease } from "../workflow/VanteloWorkflowWorker.ts"
import { currentStepOf } from "../workflow/WorkflowCoordinator.ts"
import { failedStep } from "../workflow/workflowFailure.ts"
import type { WorkflowLifecycleEvent } from "../workflow/workflowLifecycle.ts"
import { digestOf } from "./digest.ts"
import {
  activityFromProject,
  activityFromRun,
  type GenerationProgress,
  progressOf,
  snapshotFromRun,
  withFailure,
} from "./generationViews.ts"
import type { RouteStep } from "./standardRoute.ts"

export type GenerationRouteId = "quick-generation" | "standard-generation" | "beautify-generation"

export const generationRoutes: readonly string[] = [
  "quick-generation",
  "standard-generation",
  "beautify-generation",
] satisfies readonly GenerationRouteId[]

export interface GenerationRunOptions {
  readonly persistence: SqliteWorkflowPersistence
  /** Names this instance of the application, as the workflow worker does. */
  readonly owner: string
  readonly id: () => string
  readonly now?: () => string
  readonly onEvent?: (event: WorkflowLifecycleEvent) => void
}

const FAILURE_RETRY_MS = 1_000

/** A step as a route plans it. */
export type PlannedStep = Pick<
  RouteStep,
  "stepKey" | "stepType" | "ordinal" | "inputDigest" | "status" | "outputDigest"
>

/** The durable runs of generations, as their services create, follow and end them. */
export class GenerationWorkflowRunAdapter {
  readonly #persistence: SqliteWorkflowPersistence
  readonly #owner: string
  readonly #id: () => string
  readonly #now: () => string
  readonly #tell: (event: WorkflowLifecycleEvent) => void
  /** By their projects. Their user reads them nevertheless. */
  readonly #unstoredFailures = new Map<string, StepFailure>()

  constructor({ persistence, owner, id, now, onEvent }: GenerationRunOptions) {
    this.#persistence = persistence
    this.#owner = owner
    this.#id = id
    this.#now = now ?? (() => new Date().toISOString())
    this.#tell = onEvent ?? (() => {})
  }

  /** Goes on with the project's run, or begins one. */
  async start(
    project: ProjectSnapshot,
    routeId: GenerationRouteId,
    totalPages: number,
    completedPages = 0,
    route?: readonly PlannedStep[],
    wish: Pick<GenerationProgress, "brief" | "drawnSince"> = {},
  ): Promise<QuickGenerationActivity> {
    if (!isQuick(routeId) && !route) throw new Error("Durable generation route is required")
    await this.#endOther(project.id)
    const unstored = this.#unstoredFailures.get(project.id)
    if (unstored) await this.fail(project.id, unstored.failureCode, unstored.failureMessage ?? "")
    const active = await this.#active(project.id)
    // The application can have ended while the run began.
    const hasBegun = active && currentStepOf(active)?.stepKey !== "ensure-session"
    if (hasBegun) await this.#resume(active, { totalPages, ...wish })
    else {
      const steps = route ?? quickSteps(project.id, routeId, totalPages)
      const run = active?.run ?? (await this.#create(project.id, routeId, steps))
      await this.#begin(project, run, { totalPages, completedPages, ...wish }, steps)
    }
    return this.load(project, totalPages)
  }

  /**
   * To be called when the application starts, and no other can live on its data. Whatever the one before it held is free
   * at once. A quick generation that died with it ends here, since only its user can take it up again.
   */
  async releaseAbandoned(
    loadProject: (projectId: string) => Promise<ProjectSnapshot | undefined>,
    at = this.#now(),
  ): Promise<void> {
    await this.#persistence.endLeasesOfOthers({ owner: this.#owner, now: at })
    const failures: unknown[] = []
    for (const state of await this.#persistence.reconcile(at)) {
      await this.#release(state, loadProject, at).catch((failure: unknown) => failures.push(failure))
    }
    if (failures.length > 0) throw new AggregateError(failures, "Runs of the last application could not be ended")
  }

  async #release(
    state: WorkflowRunWithSteps,
    loadProject: (projectId: string) => Promise<ProjectSnapshot | undefined>,
    at: string,
  ): Promise<void> {
    const { id, projectId, routeId } = state.run
    const step = currentStepOf(state)
    const isAbandoned = step?.status === "RUNNING" && step.leaseOwner !== this.#owner
    if (!step || !isQuick(routeId) || !(isAbandoned || step.stepKey === CLOSING_STEP)) return
    const project = await loadProject(projectId)
    if (!project || !(await this.#claim(id, step.stepKey, at))) return
    // The deck may have been finished just before.
    await this.reconcile(project)
    await this.fail(projectId, "WORKFLOW_RESUME_UNSUPPORTED", "The application ended during the generation", at)
  }

  async load(project: ProjectSnapshot, fallbackTotalPages = project.pageCount): Promise<QuickGenerationActivity> {
    const run = (await this.#active(project.id)) ?? (await this.#endedRun(project))
    return run ? activityFromRun(this.#asItIs(run), project, fallbackTotalPages) : activityFromProject(project)
  }

  /** A deck that its user has exported after the generation had failed leaves nothing to be tried again. */
  async settle({ id, status, latestExportId }: ProjectSnapshot): Promise<void> {
    const active = status === "COMPLETED" ? await this.#active(id) : undefined
    const step = active && currentStepOf(active)
    if (!step || !["RETRYABLE_FAILED", "BLOCKED"].includes(step.status)) return
    const completedAt = this.#now()
    if (!(await this.#claim(step.runId, step.stepKey, completedAt))) return
    const outputDigest = `export:${latestExportId}`
    await this.#persistence.completeStepAndCancelPending({ ...this.#owned(step), outputDigest, completedAt })
  }

  async snapshot(
    project: ProjectSnapshot,
    fallbackTotalPages = project.pageCount,
  ): Promise<WorkflowSnapshot | undefined> {
    const latest = await this.#latest(project.id)
    return latest && snapshotFromRun(this.#asItIs(latest), fallbackTotalPages)
  }

  /** What is known of the latest generation, whatever has become of it. */
  async latestProgress(projectId: string): Promise<GenerationProgress> {
    const latest = await this.#latest(projectId)
    return latest ? progressOf(latest) : {}
  }

  async heartbeat(projectId: string, at = this.#now()): Promise<void> {
    const step = await this.#runningStep(projectId)
    if (!step) return
    await this.#persistence.heartbeat({ ...this.#owned(step), now: at, leaseExpiresAt: addWorkflowLease(at) })
  }

  /** Lays new values over those that the step in hand has. */
  async saveProgress(projectId: string, progress: GenerationProgress, at = this.#now()): Promise<void> {
    const step = await this.#runningStep(projectId)
    if (!step) return
    const merged = { ...step.progress, ...progress }
    await this.#persistence.saveProgress({ ...this.#owned(step), progress: merged, now: at })
  }

  async requestCancel(projectId: string, at = this.#now()): Promise<WorkflowRunRecord> {
    const active = await this.#active(projectId)
    if (!active) throw new Error("Generation workflow is not active")
    return this.#persistence.requestCancel(active.run.id, at)
  }

  async fail(
    projectId: string,
    failureCode: string,
    message: string,
    at = this.#now(),
  ): Promise<WorkflowRunWithSteps | undefined> {
    const step = await this.#runningStep(projectId)
    const active = step && (await this.#active(projectId))
    this.#unstoredFailures.delete(projectId)
    if (!step || !active) return undefined
    const failure = { ...this.#owned(step), ...failedStep({ failureCode, message, failedAt: at }) }
    this.#unstoredFailures.set(projectId, failure)
    const failed = await this.#persistence.failStep(failure)
    this.#unstoredFailures.delete(projectId)
    this.#tell({
      kind: "run-failed",
      ...identityOf(active.run),
      stepKey: step.stepKey,
      failureCode: failure.failureCode,
    })
    return failed
  }

  /**
   * The same for when nobody else will: a run whose failure can't be stored, since the disk is full, would look alive for
   * ever. It is tried again until the run has moved on.
   */
  async failInTime(projectId: string, failureCode: string, message: string): Promise<void> {
    let failed: WorkflowStepRecord | undefined
    for (;;) {
      try {
        const step = await this.#runningStep(projectId)
        failed ??= step
        if (step?.id === failed?.id && step?.attempt === failed?.attempt) {
          await this.fail(projectId, failureCode, message)
        }
        return
      } catch {
        await pause(FAILURE_RETRY_MS, undefined, { ref: false })
      }
    }
  }

  /** The agent rests. If it has made the deck, the run is complete. */
  async reconcile(project: ProjectSnapshot, progress: GenerationProgress = {}): Promise<QuickGenerationActivity> {
    const { totalPages = project.pageCount } = progress
    await this.saveProgress(project.id, progress)
    const active = await this.#active(project.id)
    if (active && hasDeck(project, active)) await this.#completeWith(project, active)
    return this.load(project, totalPages)
  }

  async #completeWith(project: ProjectSnapshot, active: WorkflowRunWithSteps): Promise<void> {
    const at = this.#now()
    const outputDigest = `export:${project.latestExportId}`
    const step = currentStepOf(active)
    if (step?.status === "RUNNING") {
      await this.#persistence.completeStep({ ...this.#owned(step), outputDigest, completedAt: at })
    }
    if (!(await this.#active(project.id))) return
    await this.#claimAndComplete(active.run.id, CLOSING_STEP, at, outputDigest)
    this.#tell({ kind: "run-completed", ...identityOf(active.run), stepKey: CLOSING_STEP })
  }

  /** An edit that failed, or that waits for its user, must not keep a new deck from being made. */
  async #endOther(projectId: string): Promise<void> {
    const active = await this.#persistence.loadActiveRun(projectId)
    if (!active || generationRoutes.includes(active.run.routeId)) return
    const at = this.#now()
    const isAtWork = currentStepOf(active)?.status === "RUNNING" && String(currentStepOf(active)?.leaseExpiresAt) > at
    if (isAtWork) throw new Error("Another workflow of this Project is running")
    await this.#persistence.requestCancel(active.run.id, at)
    await this.#persistence.completeCancellation(active.run.id, at)
  }

  async #resume(active: WorkflowRunWithSteps, progress: GenerationProgress): Promise<void> {
    const step = currentStepOf(active)
    const { id, projectId, routeId } = active.run
    if (!step || !["PENDING", "RETRY_WAIT", "RETRYABLE_FAILED", "BLOCKED"].includes(step.status)) return
    const startedAt = this.#now()
    // The workflow worker takes up what is given up at once.
    await this.#claim(id, step.stepKey, startedAt, isQuick(routeId) ? undefined : startedAt)
    await this.saveProgress(projectId, { startedAt, ...progress }, startedAt)
  }

  #create(projectId: string, routeId: GenerationRouteId, steps: readonly PlannedStep[]): Promise<WorkflowRunRecord> {
    return this.#persistence.createRun({
      id: this.#id(),
      projectId,
      routeId,
      routeVersion: 1,
      createdAt: this.#now(),
      steps: steps.map((step) => this.#storedStep(step)),
    })
  }

  async #begin(
    { id: projectId, latestExportId: exportBefore }: ProjectSnapshot,
    run: WorkflowRunRecord,
    progress: GenerationProgress,
    steps: readonly PlannedStep[],
  ): Promise<void> {
    const at = this.#now()
    await this.#claimAndComplete(run.id, "ensure-session", at, digestOf([projectId, run.routeId, "session-ready"]))
    for (const { stepKey, status, outputDigest } of steps) {
      if (status === "SUCCEEDED" && outputDigest) await this.#claimAndComplete(run.id, stepKey, at, outputDigest)
    }
    const next = steps.find(({ stepKey, status }) => stepKey !== "ensure-session" && status !== "SUCCEEDED")
    if (next && isQuick(run.routeId)) await this.#claim(run.id, next.stepKey, at)
    await this.saveProgress(
      projectId,
      { ...progress, completedToolCalls: 0, ...(exportBefore && { exportBefore }) },
      at,
    )
    this.#tell({ kind: "run-started", ...identityOf(run), stepKey: next?.stepKey ?? "" })
  }

  #storedStep({ stepKey, stepType, ordinal, inputDigest }: PlannedStep): CreateWorkflowStep {
    return { id: this.#id(), stepKey, stepType, stepVersion: 1, ordinal, inputDigest }
  }

  #claim(
    runId: string,
    stepKey: string,
    at: string,
    leaseExpiresAt = addWorkflowLease(at),
  ): Promise<WorkflowStepRecord | undefined> {
    const lease = { owner: this.#owner, now: at, leaseExpiresAt }
    return this.#persistence.claimStep({ runId, stepKey, ...lease })
  }

  async #claimAndComplete(runId: string, stepKey: string, at: string, outputDigest: string): Promise<void> {
    const step = await this.#claim(runId, stepKey, at)
    if (!step) throw new Error(`Workflow step cannot be claimed: ${stepKey}`)
    await this.#persistence.completeStep({ ...this.#owned(step), outputDigest, completedAt: at })
  }

  #asItIs(state: WorkflowRunWithSteps): WorkflowRunWithSteps {
    const failure = this.#unstoredFailures.get(state.run.projectId)
    return failure ? withFailure(state, failure) : state
  }

  /** That of a deck that is done. One that was stopped tells nothing of a deck that was exported after it. */
  async #endedRun({ id, status, latestExportId }: ProjectSnapshot): Promise<WorkflowRunWithSteps | undefined> {
    // A deck that went out is checked again after a change, and such a check can break off.
    const isChecked = (status === "GENERATING" || status === "QUALITY_CHECKING") && latestExportId !== undefined
    if (status !== "COMPLETED" && status !== "READY_FOR_REVIEW" && !isChecked) return undefined
    const latest = await this.#latest(id)
    return status !== "READY_FOR_REVIEW" && latest?.run.status !== "COMPLETED" ? undefined : latest
  }

  #owned({ runId, stepKey }: WorkflowStepRecord) {
    return { runId, stepKey, owner: this.#owner }
  }

  async #active(projectId: string): Promise<WorkflowRunWithSteps | undefined> {
    const active = await this.#persistence.loadActiveRun(projectId)
    return active && generationRoutes.includes(active.run.routeId) ? active : undefined
  }

  #latest(projectId: string): Promise<WorkflowRunWithSteps | undefined> {
    return this.#persistence.loadLatestRun(projectId, generationRoutes)
  }

  async #runningStep(projectId: string): Promise<WorkflowStepRecord | undefined> {
    const active = await this.#active(projectId)
    const step = active && currentStepOf(active)
    return step?.status === "RUNNING" ? step : undefined
  }
}

const CLOSING_STEP = "verify-terminal-artifacts"

/** The agent makes the whole deck in one turn. The steps of all other routes are the workflow worker's. */
const isQuick = (routeId: string) => routeId === "quick-generation"

/** Only a deck that this run has exported, not one of an earlier day. Runs without the closing step export nothing. */
const hasDeck = ({ status, latestExportId }: ProjectSnapshot, run: WorkflowRunWithSteps) => {
  const { exported, exportBefore } = progressOf(run)
  return (
    run.steps.some(({ stepKey }) => stepKey === CLOSING_STEP) &&
    (status === "COMPLETED" || status === "READY_FOR_REVIEW") &&
    latestExportId !== undefined &&
    (exported === true || latestExportId !== exportBefore)
  )
}

const identityOf = ({ id, projectId, routeId }: WorkflowRunRecord) => ({ runId: id, projectId, routeId })

const quickSteps = (projectId: string, routeId: string, totalPages: number): readonly PlannedStep[] =>
  Object.entries({
    "ensure-session": "session",
    "agent-generation-turn": `pages:${totalPages}`,
    [CLOSING_STEP]: "terminal",
  }).map(([stepKey, input], ordinal) => ({
    ...{ stepKey, stepType: stepKey, ordinal, status: "PENDING" },
    inputDigest: digestOf([projectId, routeId, input]),
  }))
