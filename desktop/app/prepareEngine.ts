import type { VanteloRuntimeDiagnostics } from "../runtime/diagnostics/createVanteloRuntimeDiagnostics.ts"
import { application } from "../shell/application.ts"
import type { ModelReference } from "../lifecycle/agent/TessaretSessionAdapter.ts"
import type { Logger } from "../shell/logs/runLog.ts"
import { createAgentEnvironment } from "./createAgentEnvironment.ts"
import {
  createVanteloModelSettingsService,
  type VanteloModelSettingsService,
} from "./modelSettings/createVanteloModelSettingsService.ts"
import { currentModel, currentModelRoom } from "./modelSettings/currentModel.ts"
import { resolvePresentationRuntime } from "./resolvePresentationRuntime.ts"

/** What the engine has to know before it can start. Everything else loads while it does. */
export interface EnginePreparation {
  readonly diagnostics: VanteloRuntimeDiagnostics
  readonly modelSettings: VanteloModelSettingsService
  /** Models, keys and tools, for the engine's next start. */
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  /** The model that the engine knows since its last start. */
  readonly currentModel: () => ModelReference | undefined
  readonly currentModelRoom: () => number | undefined
}

export const prepareEngine = async (logger: Logger): Promise<EnginePreparation> => {
  const { host, userData } = application()
  const diagnostics = await resolvePresentationRuntime(logger)
  const modelSettings = createVanteloModelSettingsService({ userDataRoot: userData, crypto: host.encryption })
  const nextEnvironment = createAgentEnvironment(modelSettings, diagnostics.presentationRuntime, logger)
  let latest: Readonly<Record<string, string>> = {}
  return {
    diagnostics,
    modelSettings,
    async environment() {
      latest = await nextEnvironment()
      return latest
    },
    currentModel: () => currentModel(latest),
    currentModelRoom: () => currentModelRoom(latest),
  }
}
