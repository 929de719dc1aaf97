import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QuickGenerationWorkflowService } from "../lifecycle/generation/QuickGenerationWorkflowService.ts"
import { LocalBeautifyArtifactStore } from "../storage/documents/LocalBeautifyArtifactStore.ts"
import type { ProductDatabase } from "../storage/ProductDatabase.ts"
import { LocalStandardSourcePersistence } from "../storage/sources/LocalStandardSourcePersistence.ts"
import { SqliteProjectRepository } from "../storage/SqliteProjectRepository.ts"
import { BeautifyAnalysisService } from "../workflows/beautify/BeautifyAnalysisService.ts"
import { BeautifyConfirmationService } from "../workflows/beautify/BeautifyConfirmationService.ts"
import { BeautifyOutputValidationService } from "../workflows/beautify/BeautifyOutputValidationService.ts"
import { BeautifySourceService } from "../workflows/beautify/BeautifySourceService.ts"
import { BeautifyWorkspaceService } from "../workflows/beautify/BeautifyWorkspaceService.ts"
import type { DazUrezidBeautifyAdapter } from "../workflows/beautify/DazUrezidBeautifyAdapter.ts"
import { VanteloDesktopBeautifyService } from "../workflows/beautify/VanteloDesktopBeautifyService.ts"
import { ProjectSources } from "../workflows/ProjectSources.ts"
import type { Surroundings } from "./Surroundings.ts"

export interface BeautifyOptions extends Pick<Surroundings, "files" | "recovery" | "work"> {
  readonly generation: Pick<QuickGenerationWorkflowService, "load" | "canDraw" | "startBeautify" | "stop">
  /** Missing without the presentation runtime. Then its projects can be seen and no more. */
  readonly dazUrezid:
    | Pick<DazUrezidBeautifyAdapter, "inspectBeautifySource" | "analyzeBeautifySource" | "validateBeautifyOutput">
    | undefined
}

/** Joins all that gives an old deck a new design. */
export const createBeautify = (
  database: ProductDatabase,
  { files, recovery: projects, generation, work, dazUrezid }: BeautifyOptions,
) => {
  const sources = new LocalStandardSourcePersistence(database)
  const artifacts = new LocalBeautifyArtifactStore()
  const analysis = dazUrezid && new BeautifyAnalysisService({ projects, sources, artifacts, dazUrezid, work })
  return {
    service: new VanteloDesktopBeautifyService({
      workspace: new BeautifyWorkspaceService({
        projects: new SqliteProjectRepository(database),
        sources,
        artifacts,
        generation,
        generationAvailable: async (project) => dazUrezid !== undefined && generation.canDraw(project),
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
