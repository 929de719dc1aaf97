import { randomUUID } from "node:crypto"
import type { AgentSessionPort } from "../lifecycle/agent/createAgentSessionPort.ts"
import type { ProjectWork } from "../lifecycle/workflow/ProjectWork.ts"
import type { SqliteWorkflowPersistence } from "../lifecycle/workflow/SqliteWorkflowPersistence.ts"
import { FixedDocumentSourceParser } from "../runtime/documents/FixedDocumentSourceParser.ts"
import type { PresentationRuntime } from "../runtime/installation/PresentationRuntime.ts"
import { LocalNativeFillArtifactStore } from "../storage/documents/LocalNativeFillArtifactStore.ts"
import type { LocalProjectFileStore } from "../storage/LocalProjectFileStore.ts"
import type { LocalProjectRecoveryPersistence } from "../storage/LocalProjectRecoveryPersistence.ts"
import type { ProductDatabase } from "../storage/ProductDatabase.ts"
import { LocalStandardSourcePersistence } from "../storage/sources/LocalStandardSourcePersistence.ts"
import { DazUrezidNativeFillAdapter } from "../workflows/native-edit/DazUrezidNativeFillAdapter.ts"
import { NativeFillService } from "../workflows/native-fill/NativeFillService.ts"
import { NativeFillSourceService } from "../workflows/native-fill/NativeFillSourceService.ts"
import { NativeFillWorkflowRun } from "../workflows/native-fill/NativeFillWorkflowRun.ts"
import { VanteloNativeFillAgent } from "../workflows/native-fill/VanteloNativeFillAgent.ts"
import { ProjectSources } from "../workflows/ProjectSources.ts"
import { createRuntimeResolver, resolveDazUrezidSkillRoot } from "./createDazUrezidAdapter.ts"

export interface NativeFillParts {
  readonly runtime: PresentationRuntime | undefined
  readonly files: LocalProjectFileStore
  readonly recovery: LocalProjectRecoveryPersistence
  readonly sessions: AgentSessionPort
  readonly currentModelRoom: () => number | undefined
  readonly workflows: SqliteWorkflowPersistence
  readonly work: ProjectWork
  /** Names this instance of the application, as the workflow worker does. */
  readonly owner: string
}

/** What fills decks that users have. Nothing where the presentation runtime is missing, which opens them. */
export const createNativeFill = (database: ProductDatabase, parts: NativeFillParts) => {
  const resolver = createRuntimeResolver(parts.runtime)
  const skillRoot = parts.runtime && resolveDazUrezidSkillRoot(parts.runtime)
  if (!resolver || !parts.runtime || !skillRoot) return undefined
  const { pythonExecutable } = parts.runtime
  const { files, recovery, sessions, workflows, work, owner } = parts
  const id = randomUUID
  const dazUrezid = new DazUrezidNativeFillAdapter(resolver, { pythonExecutable })
  const sources = new LocalStandardSourcePersistence(database)
  const artifacts = new LocalNativeFillArtifactStore()
  const agent = new VanteloNativeFillAgent({
    ...{ sessions, artifacts },
    persistence: recovery,
    parser: new FixedDocumentSourceParser({ pythonExecutable, skillRoot }),
    modelRoom: parts.currentModelRoom,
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
