import { randomUUID } from "node:crypto"
import { FixedDocumentSourceParser } from "../runtime/documents/FixedDocumentSourceParser.ts"
import { LocalNativeFillArtifactStore } from "../storage/documents/LocalNativeFillArtifactStore.ts"
import type { ProductDatabase } from "../storage/ProductDatabase.ts"
import { LocalStandardSourcePersistence } from "../storage/sources/LocalStandardSourcePersistence.ts"
import { DazUrezidNativeFillAdapter } from "../workflows/native-edit/DazUrezidNativeFillAdapter.ts"
import { NativeFillService } from "../workflows/native-fill/NativeFillService.ts"
import { NativeFillSourceService } from "../workflows/native-fill/NativeFillSourceService.ts"
import { NativeFillWorkflowRun } from "../workflows/native-fill/NativeFillWorkflowRun.ts"
import { VanteloNativeFillAgent } from "../workflows/native-fill/VanteloNativeFillAgent.ts"
import { ProjectSources } from "../workflows/ProjectSources.ts"
import { createRuntimeResolver, resolveDazUrezidSkillRoot } from "./createDazUrezidAdapter.ts"
import type { Surroundings } from "./Surroundings.ts"

/** What fills decks that users have. Nothing where the presentation runtime is missing, which opens them. */
export const createNativeFill = (database: ProductDatabase, surroundings: Surroundings) => {
  const { runtime, files, recovery, sessions, workflows, work, owner, modelRoom } = surroundings
  const resolver = createRuntimeResolver(runtime)
  const skillRoot = runtime && resolveDazUrezidSkillRoot(runtime)
  if (!resolver || !runtime || !skillRoot) return undefined
  const { pythonExecutable } = runtime
  const id = randomUUID
  const dazUrezid = new DazUrezidNativeFillAdapter(resolver, { pythonExecutable })
  const sources = new LocalStandardSourcePersistence(database)
  const artifacts = new LocalNativeFillArtifactStore()
  const agent = new VanteloNativeFillAgent({
    sessions,
    artifacts,
    modelRoom,
    persistence: recovery,
    parser: new FixedDocumentSourceParser({ pythonExecutable, skillRoot }),
  })
  return {
    sources: new NativeFillSourceService(new ProjectSources({ persistence: sources, files, work }), dazUrezid),
    workspace: new NativeFillService({
      ...{ sources, artifacts, dazUrezid, agent, work },
      projects: recovery,
      workflow: new NativeFillWorkflowRun({ persistence: workflows, owner, id }),
      eventId: id,
    }),
  }
}
