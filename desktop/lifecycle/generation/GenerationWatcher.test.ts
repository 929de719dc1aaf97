import { randomUUID } from "node:crypto"
import { expect, it, vi } from "vitest"
import { findProject } from "../../storage/SqliteProjectRepository.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { until } from "../../testing/until.ts"
import { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"
import type { AgentEventSubscription } from "../agent/TessaretSessionAdapter.ts"
import {
  GenerationWatcher,
  type GenerationWatcherOptions,
  MOST_CHECKS,
  MOST_SILENT_CHECKS,
} from "./GenerationWatcher.ts"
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
      sessions: {
        abort: async () => true,
        events: async () => silence(),
        isWorking: () => answers.shift()!(),
        modelFailure: async () => undefined,
      },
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

/** A generation under way, whose session is as the test says. */
const watch = async (
  storage: ReturnType<typeof temporaryStorage>,
  sessions: Partial<GenerationWatcherOptions["sessions"]>,
  events: AgentEventSubscription["events"] = new ReadableStream(),
) => {
  const fields = { workflowType: "quick-generate", status: "GENERATING" } as const
  const { id: projectId, projectPath } = await storage.addProject(fields)
  const persistence = new SqliteWorkflowPersistence(storage.database)
  const workflowRuns = new GenerationWorkflowRunAdapter({ persistence, owner: "me", id: randomUUID })
  const loadProject = async () => findProject(storage.database, projectId)!
  await workflowRuns.start(await loadProject(), "quick-generation", 3)
  const subscription = { events, close: () => {} }
  const working = {
    abort: async () => true,
    events: async () => subscription,
    isWorking: async () => true,
    modelFailure: async () => undefined,
  }
  const watcher = new GenerationWatcher(
    { workflowRuns, sessions: { ...working, ...sessions }, loadProject, generatedPages: async () => [] },
    { projectId, projectPath, sessionId: "ses_1" },
    subscription,
  )
  const check = async (times: number) => {
    for (let time = 0; time < times; time++) await watcher.check()
    return (await workflowRuns.snapshot(await loadProject()))?.failure?.code
  }
  return { watcher, check }
}

it("gives up on a model that has failed for minutes, and not on one that answers in between", async () => {
  using storage = temporaryStorage()
  const { promise: answered, resolve: answer } = Promise.withResolvers<void>()
  const events = async function* () {
    await answered
    yield { type: "turn.completed", eventId: "e", sessionId: "ses_1", finishReason: "stop" } as const
    await new Promise(() => {})
  }
  const abort = vi.fn(async () => true)
  const { watcher, check } = await watch(storage, { abort, modelFailure: async () => "Rate limit reached." }, events())
  void watcher.follow()
  await check(MOST_CHECKS - 1)
  answer()
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(await check(MOST_CHECKS - 1)).toBeUndefined()
  expect(abort).not.toHaveBeenCalled()
  expect(await check(1)).toBe("MODEL_RATE_LIMITED")
  expect(abort).toHaveBeenCalledOnce()
})

it("gives up on a model that says nothing at all, after longer", async () => {
  using storage = temporaryStorage()
  const { check } = await watch(storage, {})
  expect(await check(MOST_SILENT_CHECKS - 1)).toBeUndefined()
  expect(await check(1)).toBe("MODEL_NETWORK_ERROR")
})

it("finds a session that has ended without a word", async () => {
  using storage = temporaryStorage()
  const { check } = await watch(storage, { isWorking: async () => false })
  expect(await check(2)).toBeUndefined()
  expect(await check(1)).toBe("SESSION_DISCONNECTED")
})

it("tells that a session has ended although nothing can be stored", async () => {
  using storage = temporaryStorage()
  const { watcher, check } = await watch(storage, { isWorking: async () => false })
  await check(2)
  storage.database.exec(
    "CREATE TRIGGER no_room BEFORE UPDATE ON workflow_steps BEGIN SELECT RAISE(FAIL, 'disk is full'); END",
  )
  const last = watcher.check()
  await until(async () => (await check(0)) === "SESSION_DISCONNECTED")
  storage.database.exec("DROP TRIGGER no_room")
  await last
  expect(await check(0)).toBe("SESSION_DISCONNECTED")
})

it("leaves a deck complete that was made before the model fell silent", async () => {
  using storage = temporaryStorage()
  const { check } = await watch(storage, {})
  storage.database.exec(`PRAGMA foreign_keys = OFF; UPDATE projects SET status = 'COMPLETED', latest_export_id = 'v1'`)
  expect(await check(MOST_SILENT_CHECKS)).toBeUndefined()
})
