import { randomUUID } from "node:crypto"
import { expect, it } from "vitest"
import { findProject } from "../../storage/SqliteProjectRepository.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"
import { GenerationWatcher } from "./GenerationWatcher.ts"
import { GenerationWorkflowRunAdapter } from "./GenerationWorkflowRunAdapter.ts"

it("leaves no connection to the engine open, however often it has to listen again", async () => {
  using storage = temporaryStorage()
  const { id: projectId, projectPath } = await storage.addProject({ status: "COMPLETED" })
  const open = new Set<object>()
  const silence = () => {
    const subscription = { events: (async function* () {})(), close: () => void open.delete(subscription) }
    open.add(subscription)
    return subscription
  }
  const answers = [() => Promise.reject(new Error("The engine starts")), async () => true, async () => false]
  const persistence = new SqliteWorkflowPersistence(storage.database)
  const watcher = new GenerationWatcher(
    {
      workflowRuns: new GenerationWorkflowRunAdapter({ persistence, owner: "me", id: randomUUID }),
      sessions: { abort: async () => true, events: async () => silence(), isWorking: () => answers.shift()!() },
      loadProject: async () => findProject(storage.database, projectId)!,
      generatedPages: async () => [],
      reconnectDelayMs: 1,
    },
    { projectId, projectPath, sessionId: "ses_1" },
    silence(),
  )
  await watcher.follow()
  expect(answers).toEqual([])
  expect(open.size).toBe(0)
})
