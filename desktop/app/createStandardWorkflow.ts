import { randomBytes, randomUUID } from "node:crypto"
import { existsSync } from "node:fs"
import { join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { releaseConfirmationServer } from "../runtime/confirmation/releaseConfirmationServer.ts"
import { FixedDocumentSourceParser } from "../runtime/documents/FixedDocumentSourceParser.ts"
import type { PresentationRuntime } from "../runtime/installation/PresentationRuntime.ts"
import { LocalStandardConfirmationPersistence } from "../storage/confirmations/LocalStandardConfirmationPersistence.ts"
import { LocalStandardOutlinePersistence } from "../storage/outlines/LocalStandardOutlinePersistence.ts"
import type { ProductDatabase } from "../storage/ProductDatabase.ts"
import { LocalStandardSourcePersistence } from "../storage/sources/LocalStandardSourcePersistence.ts"
import { SqliteProjectRepository } from "../storage/SqliteProjectRepository.ts"
import { ProjectSources } from "../workflows/ProjectSources.ts"
import { createDocumentContexts, planningRoom } from "../workflows/standard/documentContext.ts"
import { LocalStandardConfirmationArtifacts } from "../workflows/standard/LocalStandardConfirmationArtifacts.ts"
import { OutlineTurns } from "../workflows/standard/OutlineTurns.ts"
import { releaseInterruptedSources } from "../workflows/standard/releaseInterruptedSources.ts"
import { SourceAnalysisService } from "../workflows/standard/SourceAnalysisService.ts"
import { StandardConfirmationService } from "../workflows/standard/StandardConfirmationService.ts"
import { StandardOutlineService } from "../workflows/standard/StandardOutlineService.ts"
import { createTemplateCandidates } from "../workflows/standard/StandardUserTemplateCandidateCatalog.ts"
import { StandardSourceService } from "../workflows/standard/StandardSourceService.ts"
import { StandardWorkspaceService } from "../workflows/standard/StandardWorkspaceService.ts"
import { createDazUrezidAdapter, resolveDazUrezidSkillRoot } from "./createDazUrezidAdapter.ts"
import type { Surroundings } from "./Surroundings.ts"

/** Joins what leads from documents to a confirmed outline. What comes after it is the generation's. */
export const createStandardWorkflow = (
  database: ProductDatabase,
  { userData, runtime, files, recovery, sessions, work, modelRoom }: Omit<Surroundings, "workflows" | "owner">,
) => {
  const id = randomUUID
  const sources = new LocalStandardSourcePersistence(database)
  const outline = new LocalStandardOutlinePersistence(database)
  const loadDocuments = createDocumentContexts(sources, () => planningRoom(modelRoom()))
  const parser = createParser(runtime)
  const adapter = createDazUrezidAdapter(runtime)
  const confirmation =
    adapter &&
    new StandardConfirmationService({
      runtime: adapter,
      persistence: new LocalStandardConfirmationPersistence(database),
      outline,
      outlineTurns: new OutlineTurns({ sessions, recovery, outline, loadDocuments }),
      artifacts: new LocalStandardConfirmationArtifacts(),
      work,
      challenge: () => randomBytes(32).toString("base64url"),
      id,
    })
  return {
    services: {
      workspace: new StandardWorkspaceService({
        projects: new SqliteProjectRepository(database),
        sources,
        outline,
        work,
        confirmation,
        canReadDocuments: parser !== undefined,
        templates: createTemplateCandidates(database, join(userData, "templates")),
      }),
      sources: new StandardSourceService(new ProjectSources({ persistence: sources, files, work })),
      analysis:
        parser && new SourceAnalysisService({ persistence: sources, parser, sessions, work, loadDocuments, id }),
      outline: new StandardOutlineService({ persistence: outline, id }),
      confirmation,
    },
    /** Brings in order what an application has left that didn't end by itself. Nobody may work on the project yet. */
    async takeOver(project: ProjectSnapshot): Promise<void> {
      if (project.workflowType !== "generate-pptx") return
      await releaseConfirmationServer(project.projectPath)
      await releaseInterruptedSources(sources, project)
    },
    /** For a project that is about to be deleted. */
    release: async ({ id: projectId }: ProjectSnapshot) => confirmation?.release(projectId),
    close: async () => confirmation?.close(),
  }
}

const createParser = (runtime: PresentationRuntime | undefined) => {
  const skillRoot = runtime && resolveDazUrezidSkillRoot(runtime)
  if (!runtime || !skillRoot || !existsSync(runtime.pythonExecutable)) return undefined
  return new FixedDocumentSourceParser({ pythonExecutable: runtime.pythonExecutable, skillRoot })
}
