import { randomUUID } from "node:crypto"
import { expect, it, vi } from "vitest"
import type { ProjectSnapshot, ProjectStatus } from "@vantelo/contracts/project"
import { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import { saveProject } from "../../storage/SqliteProjectRepository.ts"
import { openGeneratedDeck } from "../testing/openGeneratedDeck.ts"
import { ProjectWork } from "../workflow/ProjectWork.ts"
import { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"
import { GenerationWorkflowRunAdapter } from "./GenerationWorkflowRunAdapter.ts"
import { QuickGenerationWorkflowService } from "./QuickGenerationWorkflowService.ts"

const exportFailure = {
  failedState: "EXPORTING",
  recoveryState: "EXPORTING",
  task: "export-pptx",
  command: "daz-urezid.svg-to-pptx",
  exitCode: null,
  message: "PPTX export failed",
  occurredAt: new Date().toISOString(),
} as const

/** A project with three pages, and an engine that accepts everything and does nothing. */
const open = async (quickGeneration = async () => true) => {
  const deck = await openGeneratedDeck()
  const { database } = deck.storage
  const persistence = new SqliteWorkflowPersistence(database)
  const workflowRuns = new GenerationWorkflowRunAdapter({ persistence, owner: "me", id: randomUUID })
  const recovery = new LocalProjectRecoveryPersistence(database)
  const sessions = {
    create: async () => ({ id: "ses_1" }),
    validate: async () => true,
    prompt: async () => {},
    hasTools: async () => true,
    activityOf: async () => ({ isWorking: true }),
    events: async () => ({ events: new ReadableStream(), close: () => {} }),
    abort: async () => true,
  }
  let isPolished = false
  const service = new QuickGenerationWorkflowService({
    persistence: recovery,
    sessions,
    runtime: { quickGeneration },
    plannedDecks: {},
    generatedPages: async () => [1, 2, 3],
    pageOwner: async () => (isPolished ? "user" : "agent"),
    workflowRuns,
    id: randomUUID,
    work: new ProjectWork(),
    schedule: () => ({ cancel: () => {} }),
    onCancelRequested: async () => {
      const active = await persistence.loadActiveRun(deck.id)
      if (active) await persistence.completeCancellation(active.run.id, new Date().toISOString())
    },
  })
  const start = (pageCount = 3, prompt = "Tides") => {
    const { id: projectId, statusRevision: projectRevision } = deck.project()
    return service.start({ projectId, projectRevision, prompt, pageCount })
  }
  const put = (status: ProjectStatus, fields: Partial<ProjectSnapshot> = {}) =>
    saveProject(database, { ...deck.project(), status, ...fields })
  return {
    deck,
    id: deck.id,
    persistence,
    recovery,
    workflowRuns,
    sessions,
    service,
    start,
    put,
    polish: () => void (isPolished = true),
    [Symbol.dispose]: deck[Symbol.dispose],
  }
}

it("a project is shown before the engine has said whether it has the tools", async () => {
  const answer = Promise.withResolvers<boolean>()
  using test = await open(() => answer.promise)
  const available = async () => (await test.service.load(test.id)).capabilities.start.available
  expect(await available()).toBe(true)
  answer.resolve(false)
  await vi.waitFor(async () => expect(await available()).toBe(false))
})

it("a project whose engine answers is shown as it is, also after a start that could not reach the engine", async () => {
  let answer = async () => false
  using test = await open(() => answer())
  const start = async () => (await test.service.load(test.id)).capabilities.start
  expect(await start()).toEqual({ available: false, reason: "AGENT_TOOLS_UNAVAILABLE" })
  answer = async () => true
  expect(await start()).toEqual({ available: true })
  answer = () => Promise.reject(new Error("offline"))
  await expect(test.start()).rejects.toThrow("offline")
  expect((await start()).available).toBe(false)
})

it("an engine that starts anew while it is asked for a deck isn't taken for one that rests", async () => {
  using test = await open()
  let isWorking = false
  const lost = { events: new ReadableStream({ start: (stream) => stream.close() }), close: () => {} }
  const listen = vi.spyOn(test.sessions, "events").mockResolvedValueOnce(lost)
  const isAsked = vi.spyOn(test.sessions, "activityOf").mockImplementation(async () => ({ isWorking }))
  vi.spyOn(test.sessions, "prompt").mockImplementation(async () => {
    await vi.waitFor(() => expect(isAsked).toHaveBeenCalled())
    isWorking = true
  })
  expect((await test.start()).activity.state).toBe("running")
  expect(listen).toHaveBeenCalledTimes(2)
})

it("a generation that is stopped during its check rests, and can be started again at once", async () => {
  using test = await open()
  await test.start()
  test.put("QUALITY_CHECKING")
  test.sessions.abort = async () => {
    // The check hears of it, and gives the project back.
    setTimeout(test.put, 100, "GENERATING")
    return true
  }
  expect(await test.service.stop(test.id)).toMatchObject({
    projectStatus: "PAUSED",
    activity: { state: "paused" },
    capabilities: { start: { available: true } },
  })
})

it("a page that is saved in the very moment of the stop doesn't keep the project from resting", async () => {
  using test = await open()
  await test.start()
  const { saveState } = LocalProjectRecoveryPersistence.prototype
  vi.spyOn(test.recovery, "saveState").mockImplementationOnce((change) => {
    test.put("GENERATING", { updatedAt: new Date(Date.now() + 1).toISOString() })
    return saveState.call(test.recovery, change)
  })
  expect(await test.service.stop(test.id)).toMatchObject({ projectStatus: "PAUSED" })
})

it("a deck that is made stays so, also when the agent is stopped before its last words", async () => {
  using test = await open()
  await test.start()
  await test.deck.check()
  await test.deck.deliver()
  expect(await test.service.stop(test.id)).toMatchObject({
    projectStatus: "COMPLETED",
    activity: { state: "completed" },
  })
})

it("a generation that could not begin, or whose check could not store its end, can be tried again", async () => {
  using test = await open()
  vi.spyOn(test.persistence, "saveProgress").mockRejectedValueOnce(new Error("database or disk is full"))
  await expect(test.start()).rejects.toThrow("disk is full")
  await vi.waitFor(async () => expect((await test.service.load(test.id)).activity.state).toBe("retryable-failed"))
  test.put("QUALITY_CHECKING")
  expect(await test.start()).toMatchObject({ projectStatus: "GENERATING", activity: { state: "running", attempt: 2 } })
})

it.each(["failed", "was stopped"])(
  "a deck that its user exports is complete, although its generation %s",
  async (end) => {
    using test = await open()
    await test.start()
    await test.deck.check()
    if (end === "failed") await test.workflowRuns.fail(test.id, "MODEL_NETWORK_ERROR", "The network is gone")
    else await test.service.stop(test.id)
    expect((await test.service.load(test.id)).capabilities.start).toEqual({ available: true })
    await test.deck.deliver()
    const { activity, workflow } = await test.service.load(test.id)
    expect(activity.state).toBe("completed")
    expect(workflow?.failure).toBeUndefined()
  },
)

it.each<ProjectStatus>(["GENERATING", "READY_FOR_REVIEW", "FAILED"])(
  "a deck that its user polishes is finished, and no agent draws it again, when it is %s",
  async (status) => {
    using test = await open()
    await test.start()
    await test.workflowRuns.fail(test.id, "SESSION_DISCONNECTED", "The application ended during the export")
    test.put(status, status === "FAILED" ? { failure: exportFailure } : {})
    test.polish()
    const { activity, workflow, capabilities } = await test.service.load(test.id)
    expect([activity.state, workflow, capabilities.start.available]).toEqual(["completed", undefined, false])
    await expect(test.start()).rejects.toThrow("Project state cannot start generation")
  },
)

it("a deck that gets another length keeps its pages, but not the one that closed it", async () => {
  using test = await open()
  const prompt = vi.spyOn(test.sessions, "prompt")
  await test.start(5)
  expect(prompt).toHaveBeenCalledWith(
    "ses_1",
    expect.anything(),
    expect.stringContaining("第 1、2 页"),
    expect.anything(),
  )
})

it("another brief draws every page anew, for an agent that knows nothing of the first, and the same one goes on", async () => {
  using test = await open()
  const prompt = vi.spyOn(test.sessions, "prompt")
  const create = vi.spyOn(test.sessions, "create").mockResolvedValue({ id: "ses_2" })
  const asked = async (wish: string) => {
    await test.start(3, wish)
    await test.service.stop(test.id)
    const [session, , text] = prompt.mock.lastCall as unknown as readonly string[]
    return [session, text!.includes("以下页面已经保存")]
  }
  expect(await asked("Tides")).toEqual(["ses_1", true])
  expect(await asked("Tides")).toEqual(["ses_1", true])
  expect(await asked("Volcanoes")).toEqual(["ses_2", false])
  expect(await asked("Volcanoes")).toEqual(["ses_2", true])
  expect(create).toHaveBeenCalledOnce()
})
