import { randomUUID } from "node:crypto"
import type { BeautifyContentLock, BeautifyPlan, BeautifySlideLock } from "@vantelo/contracts/beautify"
import { someDigest } from "@vantelo/contracts/testing/samples"
import { expect, it, vi } from "vitest"
import { sha256 } from "../../files/sha256.ts"
import { LocalProjectRecoveryPersistence } from "../../storage/LocalProjectRecoveryPersistence.ts"
import { findProject } from "../../storage/SqliteProjectRepository.ts"
import { outlineOf } from "../../storage/testing/exampleRecords.ts"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { AgentSessionWithoutCallError } from "../agent/waitForSessionCompletion.ts"
import { ProjectWork } from "../workflow/ProjectWork.ts"
import { SqliteWorkflowPersistence } from "../workflow/SqliteWorkflowPersistence.ts"
import { VanteloWorkflowWorker } from "../workflow/VanteloWorkflowWorker.ts"
import { createBeautifyDeck } from "./beautifyDeck.ts"
import { GenerationWorkflowRunAdapter } from "./GenerationWorkflowRunAdapter.ts"
import { QuickGenerationWorkflowService } from "./QuickGenerationWorkflowService.ts"
import { pageOwner } from "./pageOwner.ts"
import { createStandardDeck } from "./standardDeck.ts"
import { createWorkflowExecutions } from "./workflowExecutions.ts"

const slides = Array.from({ length: 8 }, (_, index): BeautifySlideLock => {
  const empty = { texts: [], tables: [], charts: [], diagrams: [], pictures: [] }
  return { slideNumber: index + 1, pageType: "content", ...empty }
})

/** What was confirmed of an old deck, as far as its way asks for it. */
const artifacts = {
  loadLock: async () => ({ contentDigest: someDigest, slides }) as unknown as BeautifyContentLock,
  loadPlan: async () =>
    ({
      status: "confirmed",
      contentDigest: someDigest,
      pageCount: 8,
      canvas: {},
    }) as unknown as BeautifyPlan,
}

/** A confirmed outline or old deck, and an agent that does at once what each prompt asks for. */
const open = async (
  generated: readonly number[],
  workflowType: "generate-pptx" | "beautify-pptx" = "generate-pptx",
) => {
  const storage = temporaryStorage()
  const { database } = storage
  const { id } = await storage.addProject({
    workflowType,
    status: "PREPARING_RESOURCES",
    pageCount: 8,
  })
  const project = () => findProject(database, id)!
  const outline = outlineOf(project(), 8)
  const pages = new Set(generated)
  const asked: string[] = []
  const checks: string[] = []
  const reader = {
    loadGenerationPlan: async () => ({
      outline,
      generatedPageNumbers: [...pages],
      generatedArtifacts: [...pages].map((page) => ({ pageKey: `P0${page}`, outputDigest: sha256(`${page}`) })),
    }),
  }
  const beautifyGeneration = {
    artifacts,
    loadGeneratedArtifacts: async () => (await reader.loadGenerationPlan()).generatedArtifacts,
  }
  const sessions = {
    create: async () => ({ id: "ses_1" }),
    validate: async () => true,
    hasTools: async () => true,
    activityOf: async () => ({ isWorking: true }),
    events: async () => ({ events: new ReadableStream(), close: () => {} }),
    abort: async () => true,
    prompt: async (_session: string, _path: string, text: string) => {
      const page = /"pageNumber":(\d+)/.exec(text)?.[1]
      asked.push(page ?? "check")
      if (page) pages.add(Number(page))
      else checks.push(randomUUID())
    },
  }
  const plannedDecks = {
    "generate-pptx": createStandardDeck(sessions, reader),
    "beautify-pptx": createBeautifyDeck(sessions, beautifyGeneration),
  }
  const work = new ProjectWork()
  const persistence = new SqliteWorkflowPersistence(database)
  const recovery = new LocalProjectRecoveryPersistence(database)
  const warnings: object[] = []
  const workerOf = (owner: string) =>
    new VanteloWorkflowWorker({
      persistence,
      instanceId: () => owner,
      log: (warning) => warnings.push(warning),
      executions: createWorkflowExecutions({
        recovery,
        sessions,
        workflows: persistence,
        work,
        plannedDecks,
        quality: { load: async () => ({ project: project(), issues: [], run: { id: checks.at(-1) } }) as never },
      }),
    })
  const worker = workerOf("me")
  const service = new QuickGenerationWorkflowService({
    persistence: recovery,
    sessions,
    runtime: { quickGeneration: async () => true },
    plannedDecks,
    generatedPages: async () => [...pages],
    pageOwner: async () => "agent",
    workflowRuns: new GenerationWorkflowRunAdapter({ persistence, owner: "me", id: randomUUID }),
    id: randomUUID,
    work,
    schedule: () => ({ cancel: () => {} }),
    onCancelRequested: () => worker.reconcileOnce(),
  })
  const seen = () => ({ projectId: id, projectRevision: project().statusRevision })
  const start = () => (workflowType === "generate-pptx" ? service.startStandard(seen()) : service.startBeautify(seen()))
  const status = async () => (await service.load(id)).workflow?.status
  return {
    ...{ id, project, persistence, sessions, service, start, status, worker, workerOf, asked, warnings },
    [Symbol.dispose]: storage[Symbol.dispose],
  }
}

it.each([
  [[], ["1", "2", "3", "4", "5", "6", "7", "8", "check"]],
  [
    [1, 2, 3, 4, 5, 6, 7],
    ["8", "check"],
  ],
  [[1, 2, 3, 4, 5, 6, 7, 8], ["check"]],
])("an outline of which %j is drawn becomes a checked deck, page by page", async (generated, expected) => {
  using test = await open(generated)
  await test.worker.start()
  await test.start()
  await test.worker.reconcileOnce()
  await vi.waitFor(async () => {
    expect((await test.service.load(test.id)).workflow).toMatchObject({
      status: "COMPLETED",
      progress: { completedPages: 8, totalPages: 8, completedSteps: 10, totalSteps: 10 },
    })
  }, 20_000)
  expect(test.asked).toEqual(expected)
  expect(test.warnings).toEqual([])
  await test.worker.close()
})

it("an old deck of which a part is redrawn goes the same way, and rests when its user wants it", async () => {
  using test = await open([1, 2, 3, 4, 5], "beautify-pptx")
  await test.worker.start()
  expect(await test.start()).toMatchObject({ projectStatus: "GENERATING", activity: { completedPages: 5 } })
  expect(await test.service.stop(test.id)).toMatchObject({ projectStatus: "PAUSED" })
  await test.start()
  await test.worker.reconcileOnce()
  await vi.waitFor(async () => expect(await test.status()).toBe("COMPLETED"), 20_000)
  expect(test.asked).toEqual(["6", "7", "8", "check"])
  expect(test.warnings).toEqual([])
  await test.worker.close()
})

it("a check that has failed is done again when its user wants it, and until then calibration can do it", async () => {
  using test = await open([1, 2, 3, 4, 5, 6, 7, 8])
  await test.worker.start()
  await test.start()
  const prompt = vi.spyOn(test.sessions, "prompt").mockRejectedValueOnce(new Error("offline"))
  const owner = (pages = 8) => {
    const drawn = {
      hasCalibration: async () => false,
      pageNumbers: async () => Array.from({ length: pages }, (_, page) => page),
    }
    return pageOwner({ pages: drawn, workflows: test.persistence }, test.project())
  }
  expect(await owner()).toBe("agent")
  await test.worker.reconcileOnce()
  await vi.waitFor(async () => expect(await test.status()).toBe("RETRYABLE_FAILED"), 20_000)
  expect([await owner(), await owner(7)]).toEqual(["either", "agent"])
  expect(await test.start()).toMatchObject({ activity: { state: "running", attempt: 2 } })
  expect(await owner()).toBe("agent")
  await test.worker.reconcileOnce()
  await vi.waitFor(async () => expect(await test.status()).toBe("COMPLETED"), 20_000)
  expect(prompt).toHaveBeenCalledTimes(2)
  await test.worker.close()
})

it("a deck whose application died while it was checked is checked by the next one", async () => {
  using test = await open([1, 2, 3, 4, 5, 6, 7, 8])
  await test.worker.start()
  await test.start()
  vi.spyOn(test.sessions, "prompt").mockReturnValueOnce(new Promise(() => {}))
  await test.worker.reconcileOnce()
  expect(await test.status()).toBe("RUNNING")

  const next = new GenerationWorkflowRunAdapter({ persistence: test.persistence, owner: "next", id: randomUUID })
  await next.releaseAbandoned(async () => test.project())
  const worker = test.workerOf("next")
  await worker.start()
  await vi.waitFor(async () => expect(await test.status()).toBe("COMPLETED"), 20_000)
  await Promise.all([worker.close(), test.worker.close()])
})

it("why a page was not drawn is told in the agent's own words, and a new try draws it", async () => {
  using test = await open([])
  const words = "The outline names no figures."
  const declined = new AgentSessionWithoutCallError("vantelo_save_page", words)
  vi.spyOn(test.sessions, "prompt").mockRejectedValueOnce(declined)
  await test.worker.start()
  await test.start()
  await test.worker.reconcileOnce()
  const told = async () => (await test.service.load(test.id)).workflow?.failure
  await vi.waitFor(async () => expect(await told()).toMatchObject({ code: "AGENT_DECLINED", words }))
  expect(await test.start()).toMatchObject({ activity: { state: "running", attempt: 2 } })
  await test.worker.reconcileOnce()
  await vi.waitFor(async () => expect(await test.status()).toBe("COMPLETED"), 20_000)
  await test.worker.close()
})

it("a page that is about to be asked for isn't drawn any more once its user has stopped the deck", async () => {
  using test = await open([1, 2, 3])
  await test.worker.start()
  await test.start()
  const { promise: answer, resolve } = Promise.withResolvers<boolean>()
  const isAsked = vi.spyOn(test.sessions, "validate").mockReturnValueOnce(answer)
  const working = test.worker.reconcileOnce()
  await vi.waitFor(() => expect(isAsked).toHaveBeenCalled())
  expect(await test.service.stop(test.id)).toMatchObject({ projectStatus: "PAUSED" })
  resolve(true)
  await working
  await test.worker.close()
  expect(test.asked).toEqual([])
  expect(await test.status()).toBe("CANCELLED")
})

it("another window can't start a deck again before it has been stopped to the end", async () => {
  using test = await open([1, 2, 3])
  await test.worker.start()
  await test.start()
  const cancel = test.worker.reconcileOnce.bind(test.worker)
  vi.spyOn(test.worker, "reconcileOnce").mockImplementationOnce(async () => {
    await cancel()
    expect((await test.service.load(test.id)).capabilities.start.available).toBe(false)
    await expect(test.start()).rejects.toThrow("stopping")
  })
  expect(await test.service.stop(test.id)).toMatchObject({ projectStatus: "PAUSED", activity: { state: "paused" } })
  expect(await test.status()).toBe("CANCELLED")
  await test.worker.close()
})
