import { randomUUID } from "node:crypto"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { ServerReadyData } from "@vantelo/contracts/sidecarConnection"
import { isGoingOn } from "@vantelo/contracts/runOutlook"
import { type AgentSessionObserver, createAgentSessionPort } from "../lifecycle/agent/createAgentSessionPort.ts"
import type { ModelReference } from "../lifecycle/agent/TessaretSessionAdapter.ts"
import { onceAnswered } from "../lifecycle/agent/onceHeard.ts"
import { createBeautifyDeck } from "../lifecycle/generation/beautifyDeck.ts"
import { drawnPages } from "../lifecycle/generation/drawnPages.ts"
import { GenerationWorkflowRunAdapter } from "../lifecycle/generation/GenerationWorkflowRunAdapter.ts"
import type { PlannedDecks } from "../lifecycle/generation/PlannedDeck.ts"
import { QuickGenerationWorkflowService } from "../lifecycle/generation/QuickGenerationWorkflowService.ts"
import { createStandardDeck } from "../lifecycle/generation/standardDeck.ts"
import { createWorkflowExecutions, type StepResumer } from "../lifecycle/generation/workflowExecutions.ts"
import { pageOwner } from "../lifecycle/generation/pageOwner.ts"
import { hasGeneratedDeck } from "../lifecycle/project/generatedDeck.ts"
import { QUICK_GENERATION_TOOLS } from "../lifecycle/tools/presentationTools.ts"
import { cancelRun } from "../lifecycle/agent/cancelRun.ts"
import { ProjectWork } from "../lifecycle/workflow/ProjectWork.ts"
import { SqliteWorkflowPersistence } from "../lifecycle/workflow/SqliteWorkflowPersistence.ts"
import { repeat, VanteloWorkflowWorker } from "../lifecycle/workflow/VanteloWorkflowWorker.ts"
import type { WorkflowLifecycleEvent } from "../lifecycle/workflow/workflowLifecycle.ts"
import { LocalStandardConfirmationPersistence } from "../storage/confirmations/LocalStandardConfirmationPersistence.ts"
import { LocalBeautifyArtifactStore } from "../storage/documents/LocalBeautifyArtifactStore.ts"
import { LocalProjectRecoveryPersistence } from "../storage/LocalProjectRecoveryPersistence.ts"
import { LocalStandardOutlinePersistence } from "../storage/outlines/LocalStandardOutlinePersistence.ts"
import { LocalGeneratedPages } from "../storage/pages/LocalGeneratedPages.ts"
import type { ProductDatabase } from "../storage/ProductDatabase.ts"
import { SqliteQualityCenterPersistence } from "../storage/quality/SqliteQualityCenterPersistence.ts"
import { LocalStandardSourcePersistence } from "../storage/sources/LocalStandardSourcePersistence.ts"
import { createDeckBriefs } from "../workflows/standard/createDeckBriefs.ts"
import {
  loadInstalledTemplateDeckContext,
  loadInstalledTemplateGenerationContext,
} from "../templates/generation/loadInstalledTemplateGenerationPlan.ts"
import { loadMaterialImageGenerationContext } from "../templates/generation/materialImages.ts"

export interface GenerationOptions {
  /** Tells where the engine is, as soon as it runs. */
  readonly resolveAgentServer: () => Promise<ServerReadyData>
  /** The one that the engine has at that moment. */
  readonly currentModel: () => ModelReference | undefined
  /** How many tokens it can read at once, where that is known. */
  readonly modelRoom: () => number | undefined
  readonly agentThinking: AgentSessionObserver
  /** Copies a project's templates to where its pages find them. Missing where there is no skill pack. */
  readonly installTemplateWorkspace?: ((project: ProjectSnapshot) => Promise<unknown>) | undefined
  /** Takes up the agent's work on an edit again. */
  readonly resumeCalibration: StepResumer
  /** Hears of failures that stopped nothing. */
  readonly onWorkflowEvent: (warning: object) => void
  readonly onWorkflowLifecycle: (event: WorkflowLifecycleEvent) => void
}

/** Joins all that has the agent make decks: its sessions, the runs and who drives them. */
export const createGeneration = (database: ProductDatabase, options: GenerationOptions) => {
  const { onWorkflowEvent, onWorkflowLifecycle } = options
  const work = new ProjectWork()
  const sessions = createAgentSessionPort({
    resolveServer: async () => ({ ...(await options.resolveAgentServer()), model: options.currentModel() }),
    observer: options.agentThinking,
    onObserverError: (operation, error) => onWorkflowEvent({ type: "agent-thinking-observer-error", operation, error }),
  })

  const recovery = new LocalProjectRecoveryPersistence(database)
  const workflows = new SqliteWorkflowPersistence(database)
  const outlines = new LocalStandardOutlinePersistence(database)
  const confirmations = new LocalStandardConfirmationPersistence(database)
  const plannedDecks: PlannedDecks = {
    "generate-pptx": createStandardDeck(sessions, {
      loadGenerationPlan: (projectId) => outlines.loadGenerationPlan(projectId),
      loadDeckBrief: createDeckBriefs({
        confirmations,
        sources: new LocalStandardSourcePersistence(database),
        modelRoom: options.modelRoom,
      }),
      loadTemplateContext: loadInstalledTemplateGenerationContext,
      loadMaterialImageContext: ({ projectPath }) => loadMaterialImageGenerationContext(projectPath),
    }),
    "beautify-pptx": createBeautifyDeck(sessions, {
      artifacts: new LocalBeautifyArtifactStore(),
      loadGeneratedArtifacts: async (projectId) => (await outlines.loadGenerationPlan(projectId)).generatedArtifacts,
    }),
  }
  const quality = new SqliteQualityCenterPersistence(database)
  // Both claim steps in the name of this run of the application.
  const owner = randomUUID()
  const worker = new VanteloWorkflowWorker({
    persistence: workflows,
    executions: createWorkflowExecutions({
      recovery,
      sessions,
      workflows,
      work,
      quality,
      plannedDecks,
      calibration: options.resumeCalibration,
    }),
    instanceId: () => owner,
    log: onWorkflowEvent,
    telemetry: onWorkflowLifecycle,
  })
  const workflowRuns = new GenerationWorkflowRunAdapter({
    persistence: workflows,
    owner,
    id: randomUUID,
    onEvent: onWorkflowLifecycle,
  })

  const pages = new LocalGeneratedPages(database)
  const ownerOf = (project: ProjectSnapshot) => pageOwner({ pages, workflows }, project)
  const quick = new QuickGenerationWorkflowService({
    persistence: recovery,
    sessions,
    runtime: {
      quickGeneration: (projectPath) => onceAnswered(() => sessions.hasTools(projectPath, QUICK_GENERATION_TOOLS)),
      installTemplateWorkspace: options.installTemplateWorkspace,
      loadDeckTemplate: loadInstalledTemplateDeckContext,
    },
    plannedDecks,
    generatedPages: (projectId) => drawnPages({ pages, workflows }, projectId),
    pageOwner: ownerOf,
    workflowRuns,
    work,
    id: randomUUID,
    schedule: repeat,
    onCancelRequested: () => worker.reconcileOnce(),
    onStarted: () => worker.reconcileOnce(),
  })

  const stopGeneration = async (project: ProjectSnapshot) => {
    if (!hasGeneratedDeck(project)) return
    const isStarting = work.isUnderWay(project.id, "starting")
    if (isStarting || isGoingOn(await workflowRuns.load(project))) await quick.stop(project.id)
  }

  return {
    quick,
    work,
    worker,
    recovery,
    sessions,
    workflows,
    owner,
    hasFinishedSlides: async (project: ProjectSnapshot) => (await ownerOf(project)) !== "agent",
    /** Tells of each project whether it goes on without its user. */
    async whoGoesOn(): Promise<(projectId: string) => boolean> {
      const running = await workflows.projectsGoingOn()
      return (projectId) => running.has(projectId) || work.isUnderWay(projectId)
    },
    hasActiveAgentPrompts: () => work.isAgentAtWork(),
    /** Never fails: whatever is still held lapses by itself. */
    async releaseAbandoned(): Promise<void> {
      await workflowRuns
        .releaseAbandoned((projectId) => recovery.load(projectId))
        .catch((error: unknown) => onWorkflowEvent({ type: "workflow.release-failed", error }))
    },
    /** Ends whatever the agent does for a project, and will do later. Never fails. */
    async stopWork(project: ProjectSnapshot): Promise<void> {
      const report = (error: unknown) => onWorkflowEvent({ type: "project.stop-failed", projectId: project.id, error })
      await stopGeneration(project).catch(report)
      // What has no run yet.
      await work.stopAgent(project.id).catch(report)
      // What is left has failed, or works on an edit.
      const left = await workflows.loadActiveRun(project.id).catch(report)
      if (left) await cancelRun({ workflows, sessions, work, onError: report }, left, project).catch(report)
    },
  }
}
