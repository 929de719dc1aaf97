import { randomUUID } from "node:crypto"
import { expect, it } from "vitest"
import type { ProjectStatus } from "@vantelo/contracts/project"
import { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import { findProject, saveProject } from "../../storage/SqliteProjectRepository.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"
import { GenerationWorkflowRunAdapter } from "./GenerationWorkflowRunAdapter.ts"
import { QuickGenerationWorkflowService } from "./QuickGenerationWorkflowService.ts"

it("a generation that is stopped during its check rests, and can be started again at once", async () => {
  using storage = temporaryStorage()
  const { database } = storage
  const { id } = await storage.addProject({ workflowType: "quick-generate" })
  const put = (status: ProjectStatus) => saveProject(database, { ...findProject(database, id)!, status })
  const persistence = new SqliteWorkflowPersistence(database)
  const service = new QuickGenerationWorkflowService({
    persistence: new LocalProjectRecoveryPersistence(database),
    sessions: {
      create: async () => ({ id: "ses_1" }),
      validate: async () => true,
      prompt: async () => {},
      hasTools: async () => true,
      isWorking: async () => true,
      modelFailure: async () => undefined,
      events: async () => ({ events: new ReadableStream(), close: () => {} }),
      abort: async () => {
        // The check hears of it, and gives the project back.
        setTimeout(put, 100, "GENERATING")
        return true
      },
    },
    runtime: { quickGeneration: async () => true },
    generatedPages: async () => [],
    workflowRuns: new GenerationWorkflowRunAdapter({ persistence, owner: "me", id: randomUUID }),
    id: randomUUID,
    schedule: () => ({ cancel: () => {} }),
    onCancelRequested: async () => {
      const active = await persistence.loadActiveRun(id)
      await persistence.completeCancellation(active!.run.id, new Date().toISOString())
    },
  })
  await service.start({ projectId: id, projectRevision: 0, prompt: "Tides", pageCount: 3 })
  put("QUALITY_CHECKING")
  expect(await service.stop(id)).toMatchObject({
    projectStatus: "PAUSED",
    activity: { state: "paused" },
    capabilities: { start: { available: true } },
  })
})
