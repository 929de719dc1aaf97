import { type AgentThinkingFeed, createAgentThinkingFeed } from "../lifecycle/agent/createAgentThinkingFeed.ts"
import { createVanteloAgentRuntimeApplier } from "../lifecycle/agent/createVanteloAgentRuntimeApplier.ts"
import { application } from "../shell/application.ts"
import type { Logger } from "../shell/logs/runLog.ts"
import type { SupervisorEvent } from "../shell/sidecar/createLocalSidecarSupervisor.ts"
import { workflowTelemetryRecorder, workflowWarningEvent } from "../shell/telemetry/workflowTelemetry.ts"
import { createAgentThinkingIpcHandlers } from "./agentThinking/createAgentThinkingIpcHandlers.ts"
import type { ReportFailure } from "./channels/answering.ts"
import { registerVanteloIpcHandlers } from "./channels/registerVanteloIpcHandlers.ts"
import { createVanteloProjectRuntime } from "./createVanteloProjectRuntime.ts"
import type { Engine } from "./engineServer.ts"
import { createVanteloModelSettingsIpcHandlers } from "./modelSettings/createVanteloModelSettingsIpcHandlers.ts"
import { createUnreachableModelFinder } from "./modelSettings/createUnreachableModelFinder.ts"
import type { PickedFileAuthorizations } from "./pickedFiles/createPickedFileAuthorizations.ts"
import type { EnginePreparation } from "./prepareEngine.ts"
import { createVanteloProjectIpcHandlers } from "./projects/createVanteloProjectIpcHandlers.ts"
import { recordEngineEvent } from "./recordEngineEvent.ts"
import { telemetry } from "./telemetry.ts"
import { tellConnection } from "./tellConnection.ts"
import { createVanteloTemplateIpcHandlers } from "./templates/createVanteloTemplateIpcHandlers.ts"
import { createWorkspaceAnswers } from "./workspaces/createWorkspaceAnswers.ts"

/** The product in the main process, with its channels open to the pages. */
export interface Product {
  readonly engineChanged: (event: SupervisorEvent) => void
  /** Goes on with what an earlier start has left. The engine has to run. */
  readonly start: () => Promise<void>
  /** For the end of the application, while the engine still runs. */
  readonly pause: () => Promise<void>
  readonly close: () => Promise<void>
}

export const openProduct = async (
  logger: Logger,
  engine: Engine,
  preparation: EnginePreparation,
  pickedFiles: PickedFileAuthorizations,
): Promise<Product> => {
  const { diagnostics, modelSettings } = preparation
  const thinking = createAgentThinkingFeed()
  const runtime = createRuntime(logger, engine, thinking, preparation)
  const report: ReportFailure = (operation, error) =>
    logger.error("Vantelo project operation failed", { operation, error })
  const recovered = (recovery: Promise<void>) => recovery.catch((error: unknown) => report("recover", error))
  await recovered(runtime.takeOver())
  await runtime
    .recoverTemplates()
    .catch((error: unknown) => logger.warn("Vantelo interrupted template recovery failed", { error }))
  const applier = createApplier(logger, engine, runtime.hasActiveAgentPrompts)

  const findUnreachableModel = createUnreachableModelFinder({
    baseUrl: async () => (await modelSettings.get())?.baseUrl,
  })

  registerVanteloIpcHandlers({
    projects: createVanteloProjectIpcHandlers(runtime.projects, report),
    workspaces: createWorkspaceAnswers({ ...runtime, diagnostics, findUnreachableModel }, report),
    modelSettings: createVanteloModelSettingsIpcHandlers(modelSettings, report, () => void applier.schedule()),
    templates: createVanteloTemplateIpcHandlers(runtime.templates, pickedFiles, report),
    agentThinking: createAgentThinkingIpcHandlers(thinking, report),
  })

  return {
    engineChanged(event) {
      recordEngineEvent(event)
      if (event.kind === "exited") void recovered(runtime.recover())
      if (event.kind === "recovered") void engine.connection().then(tellConnection)
    },
    start: runtime.start,
    pause: runtime.pause,
    close: runtime.close,
  }
}

const createRuntime = (
  logger: Logger,
  engine: Engine,
  { observer }: AgentThinkingFeed,
  { diagnostics, currentModel, currentModelRoom }: EnginePreparation,
) =>
  createVanteloProjectRuntime({
    userData: application().userData,
    presentationRuntime: diagnostics.presentationRuntime,
    resolveAgentServer: engine.connection,
    currentModel,
    modelRoom: currentModelRoom,
    agentThinking: observer,
    onStateError: (error) => logger.warn("Vantelo workspace state reset", { error }),
    onWorkflowEvent(warning) {
      logger.warn("Vantelo workflow warning", warning)
      const event = workflowWarningEvent(warning)
      if (event) telemetry.record(event)
    },
    onWorkflowLifecycle: workflowTelemetryRecorder(telemetry),
  })

/** Starts the engine anew when the user has chosen another model, as soon as no agent is at work. */
const createApplier = (logger: Logger, engine: Engine, isBusy: () => boolean) =>
  createVanteloAgentRuntimeApplier({
    isBusy,
    async reload() {
      tellConnection(await engine.restart())
    },
    onReloaded: () => logger.log("Vantelo agent runtime reloaded with the current model configuration"),
    onDeferred: () => logger.log("Vantelo agent runtime reload deferred; an agent prompt is still active"),
    onError: (error) =>
      logger.warn("Vantelo agent runtime reload failed; the change applies on next launch", { error }),
  })
