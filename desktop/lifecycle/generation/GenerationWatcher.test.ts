import { randomUUID } from "node:crypto"
import { expect, it, vi } from "vitest"
import { findProject } from "../../storage/SqliteProjectRepository.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { until } from "../../testing/until.ts"
import { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"
import type { AgentEventSubscription } from "../agent/TessaretSessionAdapter.ts"
import { GenerationWatcher, type GenerationWatcherOptions, MOST_TURNS_SINCE_PAGE } from "./GenerationWatcher.ts"
import { GenerationWorkflowRunAdapter } from "./GenerationWorkflowRunAdapter.ts"

/** Five minutes, and a quarter of an hour. */
const [MOST_CHECKS, MOST_SILENT_CHECKS] = [30, 90]

it("leaves no connection to the engine open, however often it has to listen again", async () => {
  using storage = temporaryStorage()
  const { id: projectId, projectPath } = await storage.addProject({ status: "COMPLETED" })
  const open = new Set<object>()
  const silence = () => {
    const subscription = { events: (async function* () {})(), close: () => void open.delete(subscription) }
    open.add(subscription)
    return subscription
  }
  const answers = [
    () => Promise.reject(new Error("The engine starts")),
    async () => ({ isWorking: true }),
    async () => ({ isWorking: false }),
  ]
  const persistence = new SqliteWorkflowPersistence(storage.database)
  const watcher = new GenerationWatcher(
    {
      workflowRuns: new GenerationWorkflowRunAdapter({ persistence, owner: "me", id: randomUUID }),
      sessions: {
        abort: async () => true,
        events: async () => silence(),
        activityOf: () => answers.shift()!(),
      },
      loadProject: async () => findProject(storage.database, projectId)!,
      generatedPages: async () => [],
      remind: async () => {},
      reconnectDelayMs: 1,
    },
    { projectId, projectPath, sessionId: "ses_1" },
    silence(),
  )
  watcher.prompted()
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
    activityOf: async () => ({ isWorking: true }),
  }
  const watcher = new GenerationWatcher(
    {
      ...{ workflowRuns, loadProject },
      sessions: { ...working, ...sessions },
      generatedPages: async () => [],
      remind: async () => {},
    },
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
  const activityOf = async () => ({ isWorking: true, modelFailure: "Rate limit reached." })
  const { watcher, check } = await watch(storage, { abort, activityOf }, events())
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

it("ends an agent that works for ever and brings no new page", async () => {
  using storage = temporaryStorage()
  let turns = 0
  const events = async function* () {
    for (;;) {
      turns++
      yield {
        type: "tool.completed",
        eventId: "e",
        sessionId: "ses_1",
        callId: "c",
        tool: "vantelo_save_page",
      } as const
      yield { type: "turn.completed", eventId: "e", sessionId: "ses_1", finishReason: "tool-calls" } as const
    }
  }
  const abort = vi.fn(async () => true)
  const { watcher, check } = await watch(storage, { abort }, events())
  await watcher.follow()
  expect([turns, abort.mock.calls.length]).toEqual([MOST_TURNS_SINCE_PAGE, 1])
  expect(await check(0)).toBe("SESSION_DISCONNECTED")
})

it("finds a session that has ended without a word", async () => {
  using storage = temporaryStorage()
  const { check } = await watch(storage, { activityOf: async () => ({ isWorking: false }) })
  expect(await check(2)).toBeUndefined()
  expect(await check(1)).toBe("SESSION_DISCONNECTED")
})

it("counts an answer that comes late once, however many checks were due meanwhile", async () => {
  using storage = temporaryStorage()
  const { promise, resolve } = Promise.withResolvers<{ isWorking: boolean }>()
  const activityOf = vi.fn(() => promise)
  const { watcher, check } = await watch(storage, { activityOf })
  const checks = [1, 2, 3, 4].map(() => watcher.check())
  resolve({ isWorking: false })
  await Promise.all(checks)
  expect(activityOf).toHaveBeenCalledOnce()
  expect(await check(1)).toBeUndefined()
})

it("tells that a session has ended although nothing can be stored", async () => {
  using storage = temporaryStorage()
  const { watcher, check } = await watch(storage, { activityOf: async () => ({ isWorking: false }) })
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

it("gives up on an engine that answers nothing, and isn't replaced either", async () => {
  using storage = temporaryStorage()
  const { check } = await watch(storage, { activityOf: () => Promise.reject(new Error("No answer")) })
  expect(await check(5)).toBeUndefined()
  expect(await check(1)).toBe("SESSION_DISCONNECTED")
})

it("keeps the words with which the engine says that it can't ask the model", async () => {
  using storage = temporaryStorage()
  const error = "Failed to initialize provider: acme. Check its address."
  const events = async function* () {
    yield { type: "session.error", eventId: "e", sessionId: "ses_1", error } as const
  }
  const { watcher } = await watch(storage, {}, events())
  await watcher.follow()
  const steps = storage.database.prepare("SELECT failure_code, failure_message FROM workflow_steps").all()
  expect(steps).toContainEqual({ failure_code: "MODEL_REFUSED", failure_message: error })
})

it("goes on when something fails that has no part in its deck, such as another plugin", async () => {
  using storage = temporaryStorage()
  const events = async function* () {
    yield { type: "session.error", eventId: "e", error: "A SKILL.md is damaged" } as const
    yield {
      type: "session.error",
      eventId: "e",
      sessionId: "ses_1",
      error: "Unauthorized",
      modelRefused: true,
    } as const
  }
  const abort = vi.fn(async () => true)
  const { watcher, check } = await watch(storage, { abort }, events())
  await watcher.follow()
  expect(await check(0)).toBe("MODEL_REFUSED")
  expect(abort).toHaveBeenCalledOnce()
})
