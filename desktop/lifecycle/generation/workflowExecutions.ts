import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { WorkflowRunRecord, WorkflowStepRecord } from "@vantelo/contracts/workflowRun"
import type { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import type { SqliteQualityCenterPersistence } from "../../storage/quality/SqliteQualityCenterPersistence.ts"
import type { AgentSessionPort } from "../agent/createAgentSessionPort.ts"
import { type BoundProject, hasSession, withSession } from "../agent/ensureSession.ts"
import { agentTurns } from "../tools/agentTurns.ts"
import { type ProjectWork, WorkStopped } from "../workflow/ProjectWork.ts"
import type { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"
import { VanteloWorkflowExecutionError, withKnownFailures } from "../workflow/VanteloWorkflowExecutionError.ts"
import type {
  WorkflowExecution,
  WorkflowExecutionPort,
  WorkflowExecutionResult,
} from "../workflow/WorkflowExecution.ts"
import { digestOf } from "./digest.ts"
import type { PlannedDecks } from "./PlannedDeck.ts"
import { QUALITY_PROMPT } from "./standardPrompts.ts"
import { PAGE_STEP_PREFIX } from "./standardRoute.ts"

/** How another workflow takes up one of its steps again. */
export type StepResumer = (
  run: WorkflowRunRecord,
  step: WorkflowStepRecord,
  project: BoundProject,
) => Promise<WorkflowExecutionResult>

export interface WorkflowExecutionsOptions {
  readonly recovery: LocalProjectRecoveryPersistence
  readonly sessions: AgentSessionPort
  readonly workflows: SqliteWorkflowPersistence
  readonly quality: Pick<SqliteQualityCenterPersistence, "load">
  readonly work: ProjectWork
  readonly plannedDecks: PlannedDecks
  readonly calibration?: StepResumer
  readonly now?: () => string
}

const calibrationRoutes: ReadonlySet<string> = new Set(["calibration-local", "deck-calibration"])

/** How the workflow worker does the steps that nobody else is doing any more. */
export const createWorkflowExecutions = (options: WorkflowExecutionsOptions): WorkflowExecutionPort => {
  const { recovery, sessions, workflows, work } = options
  const now = options.now ?? (() => new Date().toISOString())

  /** Its user may have stopped it while all was being prepared. */
  const requireWanted = async ({ id, projectId }: WorkflowRunRecord) => {
    const active = await workflows.loadActiveRun(projectId)
    if (active?.run.id !== id || active.run.cancelRequestedAt) throw new WorkStopped()
  }

  const resume: WorkflowExecutionPort["resume"] = async ({ runId, stepKey, recreateSession }) => {
    const state = (await workflows.reconcile(now())).find(({ run }) => run.id === runId)
    const step = state?.steps.find((each) => each.stepKey === stepKey)
    if (!state || !step) throw new Error("Workflow run is no longer active")
    const found = await recovery.load(state.run.projectId)
    if (!found) throw new Error("Workflow Project was not found")
    if (state.run.routeId === "native-pptx-fill") return watchOnly(found, options)
    const project = recreateSession ? await withSession({ recovery, sessions, now }, found) : found
    if (!isBound(project)) throw new Error("Workflow Project has no active Session")
    const session = [project.sessionId, project.projectPath] as const
    const isWorking = async () => {
      const activity = await sessions.activityOf(...session)
      return activity.isWorking && activity.modelFailure === undefined
    }
    const { calibration } = options
    if (calibrationRoutes.has(state.run.routeId) && calibration) {
      const edit = () => requireWanted(state.run).then(() => calibration(state.run, step, project))
      const completion = work.during(project.id, "editing", edit)
      const told = withKnownFailures(project.projectPath, "CALIBRATION_PROPOSAL_FAILED", completion)
      return { isWorking, completion: told }
    }
    const execute = executionOf(step, project, options)
    const draw = execute && (() => requireWanted(state.run).then(execute))
    const completion =
      draw && withKnownFailures(project.projectPath, "MODEL_NETWORK_ERROR", work.during(project.id, "drawing", draw))
    const cancel = async () => void (await sessions.abort(...session))
    return { cancel, isWorking, ...(completion && { completion }) }
  }

  return {
    resume,
    validateCheckpoint: async ({ projectId }) => {
      const project = await recovery.load(projectId)
      if (!project) throw new VanteloWorkflowExecutionError("ARTIFACT_DIGEST_MISMATCH")
      await recovery.validateCheckpoint(project).catch((cause: unknown) => {
        throw new VanteloWorkflowExecutionError("ARTIFACT_DIGEST_MISMATCH", undefined, { cause })
      })
    },
    sessionValid: async ({ projectId }) => {
      const project = await recovery.load(projectId)
      return project !== undefined && hasSession(sessions, project)
    },
  }
}

const isBound = (project: ProjectSnapshot): project is BoundProject => project.sessionId !== undefined

/** Another service of this application fills the deck. */
const watchOnly = ({ id }: ProjectSnapshot, { recovery, sessions }: WorkflowExecutionsOptions): WorkflowExecution => ({
  passive: true,
  cancel: async () => {
    const project = await recovery.load(id)
    if (project?.sessionId) await sessions.abort(project.sessionId, project.projectPath)
  },
})

/** Nothing for steps that can't be taken up again. */
const executionOf = (
  step: WorkflowStepRecord,
  project: BoundProject,
  options: WorkflowExecutionsOptions,
): (() => Promise<WorkflowExecutionResult>) | undefined => {
  const deck = options.plannedDecks[project.workflowType]
  if (deck && step.stepKey === "quality-check") return () => checkQuality(project, options)
  if (!deck || !step.stepKey.startsWith(PAGE_STEP_PREFIX)) return undefined
  return async () => ({ outputDigest: await deck.drawPage(project, step) })
}

/** Has the agent check the deck, which must leave a new check behind. */
const checkQuality = async (
  { id, sessionId, projectPath }: BoundProject,
  { quality, sessions }: WorkflowExecutionsOptions,
): Promise<WorkflowExecutionResult> => {
  const before = (await quality.load(id))?.run?.id
  await sessions.prompt(sessionId, projectPath, QUALITY_PROMPT, agentTurns.qualityCheck)
  const run = (await quality.load(id))?.run
  if (!run || run.id === before) throw new VanteloWorkflowExecutionError("ARTIFACT_DIGEST_MISMATCH")
  return { outputDigest: digestOf([run.id, run.status, run.sourceDigest ?? null]), terminateRun: true }
}
