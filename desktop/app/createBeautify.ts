import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { AgentSessionPort } from "../lifecycle/agent/createAgentSessionPort.ts"
import { onceAnswered } from "../lifecycle/agent/onceHeard.ts"
import { KnownTools } from "../lifecycle/generation/KnownTools.ts"
import type { QuickGenerationWorkflowService } from "../lifecycle/generation/QuickGenerationWorkflowService.ts"
import { QUICK_GENERATION_TOOLS } from "../lifecycle/tools/presentationTools.ts"
import type { ProjectWork } from "../lifecycle/workflow/ProjectWork.ts"
import type { PresentationRuntime } from "../runtime/installation/PresentationRuntime.ts"
import { LocalBeautifyArtifactStore } from "../storage/documents/LocalBeautifyArtifactStore.ts"
import type { LocalProjectFileStore } from "../storage/LocalProjectFileStore.ts"
import { LocalProjectRecoveryPersistence } from "../storage/LocalProjectRecoveryPersistence.ts"
import type { ProductDatabase } from "../storage/ProductDatabase.ts"
import { LocalStandardSourcePersistence } from "../storage/sources/LocalStandardSourcePersistence.ts"
import { SqliteProjectRepository } from "../storage/SqliteProjectRepository.ts"
import { BeautifyAnalysisService } from "../workflows/beautify/BeautifyAnalysisService.ts"
import { BeautifyConfirmationService } from "../workflows/beautify/BeautifyConfirmationService.ts"
import { BeautifyOutputValidationService } from "../workflows/beautify/BeautifyOutputValidationService.ts"
import { BeautifySourceService } from "../workflows/beautify/BeautifySourceService.ts"
import { BeautifyWorkspaceService } from "../workflows/beautify/BeautifyWorkspaceService.ts"
import { DazUrezidBeautifyAdapter } from "../workflows/beautify/DazUrezidBeautifyAdapter.ts"
import { VanteloDesktopBeautifyService } from "../workflows/beautify/VanteloDesktopBeautifyService.ts"
import { ProjectSources } from "../workflows/ProjectSources.ts"
import { createRuntimeResolver } from "./createDazUrezidAdapter.ts"

export interface BeautifySurroundings {
  readonly files: LocalProjectFileStore
  readonly sessions: Pick<AgentSessionPort, "hasTools">
  readonly generation: Pick<QuickGenerationWorkflowService, "load" | "startBeautify" | "stop">
  readonly work: ProjectWork
  readonly runtime: PresentationRuntime | undefined
}

/** Joins all that gives an old deck a new design. Without the presentation runtime its projects can be seen and no more. */
export const createBeautify = (
  database: ProductDatabase,
  { files, sessions, generation, work, runtime }: BeautifySurroundings,
) => {
  const resolver = createRuntimeResolver(runtime)
  const dazUrezid = runtime && resolver && new DazUrezidBeautifyAdapter(resolver, runtime.pythonExecutable)
  const projects = new LocalProjectRecoveryPersistence(database)
  const sources = new LocalStandardSourcePersistence(database)
  const artifacts = new LocalBeautifyArtifactStore()
  const tools = new KnownTools((path) => onceAnswered(() => sessions.hasTools(path, QUICK_GENERATION_TOOLS)))
  const analysis = dazUrezid && new BeautifyAnalysisService({ projects, sources, artifacts, dazUrezid, work })
  return {
    service: new VanteloDesktopBeautifyService({
      workspace: new BeautifyWorkspaceService({
        projects: new SqliteProjectRepository(database),
        sources,
        artifacts,
        generation,
        generationAvailable: async (project) => dazUrezid !== undefined && tools.areExpected(project),
      }),
      sources: new BeautifySourceService(new ProjectSources({ persistence: sources, files, work }), dazUrezid),
      analysis,
      confirmation: new BeautifyConfirmationService({ projects, artifacts }),
      generation,
    }),
    validator: dazUrezid && new BeautifyOutputValidationService({ artifacts, dazUrezid }),
    /** Decks that were being read when their application ended can be read anew. */
    recover: async (interrupted: readonly ProjectSnapshot[]) => analysis?.recoverInterrupted(interrupted),
  }
}
