import { writeFileSync } from "node:fs"
import { join } from "node:path"
import type { BeautifyContentLock } from "@vantelo/contracts/beautify"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import type { QuickGenerationWorkspace } from "@vantelo/contracts/quickGeneration"
import { someDigest } from "@vantelo/contracts/testing/samples"
import { ProjectWork } from "../../../lifecycle/workflow/ProjectWork.ts"
import { LocalBeautifyArtifactStore } from "../../../storage/documents/LocalBeautifyArtifactStore.ts"
import { LocalProjectRecoveryPersistence } from "../../../storage/LocalProjectRecoveryPersistence.ts"
import { LocalStandardSourcePersistence } from "../../../storage/sources/LocalStandardSourcePersistence.ts"
import { findProject, SqliteProjectRepository } from "../../../storage/SqliteProjectRepository.ts"
import { temporaryStorage } from "../../../storage/testing/temporaryStorage.ts"
import { BeautifyAnalysisService } from "../BeautifyAnalysisService.ts"
import { BeautifyConfirmationService } from "../BeautifyConfirmationService.ts"
import { BeautifySourceService } from "../BeautifySourceService.ts"
import { BeautifyWorkspaceService } from "../BeautifyWorkspaceService.ts"
import { parseBeautifyContentLock } from "../parseBeautifyContentLock.ts"
import type { SeenProject } from "../../../lifecycle/project/requireSeenProject.ts"
import { ProjectSources } from "../../ProjectSources.ts"
import { VanteloDesktopBeautifyService } from "../VanteloDesktopBeautifyService.ts"
import { exampleIdentity, exampleLibrary, exampleSlide } from "./exampleIntake.ts"

const diagram = { diagrams: [{ diagram_id: "diagram1", text_items: ["A", "B"] }] }

export const exampleLock = (canvas = { width: 1280, height: 720 }): BeautifyContentLock =>
  parseBeautifyContentLock({
    identity: exampleIdentity(2, {}, canvas),
    library: exampleLibrary([exampleSlide(1), exampleSlide(2, diagram)], canvas),
    sourceFileName: "Old.pptx",
    sourceDigest: someDigest,
  })

/** A beautify project with its services, a runtime that answers as the test wants, and an agent that only begins. */
export const openBeautify = async () => {
  const storage = temporaryStorage()
  const { id } = await storage.addProject({ workflowType: "beautify-pptx", status: "CREATED", pageCount: 0 })
  return {
    ...startServices(storage, id),
    /** The application that comes after one that has died. */
    next: () => startServices(storage, id),
    [Symbol.dispose]: () => storage[Symbol.dispose](),
  }
}

const startServices = (storage: ReturnType<typeof temporaryStorage>, id: string) => {
  const { database, files } = storage
  const project = () => findProject(database, id)!
  const seen = (): SeenProject => ({ projectId: id, projectRevision: project().statusRevision })
  const runtime = { read: async (): Promise<BeautifyContentLock> => exampleLock() }
  const dazUrezid = { inspectBeautifySource: () => runtime.read(), analyzeBeautifySource: () => runtime.read() }
  const projects = new LocalProjectRecoveryPersistence(database)
  const sources = new LocalStandardSourcePersistence(database)
  const artifacts = new LocalBeautifyArtifactStore()
  const started: ProjectSnapshot["status"][] = []
  const open = { available: true } as const
  const generation = {
    load: async () =>
      ({
        activity: { state: "ready", completedToolCalls: 0 },
        capabilities: { start: open, stop: { available: false, reason: "PROJECT_STATE_UNAVAILABLE" } },
      }) as unknown as QuickGenerationWorkspace,
    startBeautify: async () => void started.push(project().status),
    stop: async () => {},
  }
  const work = new ProjectWork()
  const analysis = new BeautifyAnalysisService({ projects, sources, artifacts, dazUrezid, work })
  const confirmation = new BeautifyConfirmationService({ projects, artifacts })
  const service = new VanteloDesktopBeautifyService({
    workspace: new BeautifyWorkspaceService({
      projects: new SqliteProjectRepository(database),
      sources,
      artifacts,
      generation,
      generationAvailable: async () => true,
    }),
    sources: new BeautifySourceService(new ProjectSources({ persistence: sources, files, work }), dazUrezid),
    analysis,
    confirmation,
    generation,
  })
  const deck = (name = "Old.pptx") => {
    const path = join(storage.path, name)
    writeFileSync(path, name)
    return path
  }
  return { id, project, seen, runtime, projects, analysis, service, started, deck }
}
