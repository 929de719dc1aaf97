import { readdirSync } from "node:fs"
import { join } from "node:path"
import type { BeautifyContentLock, BeautifyWorkspace } from "@vantelo/contracts/beautify"
import type { DeckRefusal } from "@vantelo/contracts/deckRefusals"
import { expect, it, vi } from "vitest"
import { UnreadableDeck } from "./BeautifyIntakePythonRunner.ts"
import { exampleLock, openBeautify } from "./testing/openBeautify.ts"

type Opened = Omit<Awaited<ReturnType<typeof openBeautify>>, "next" | typeof Symbol.dispose>

const available = ({ capabilities }: BeautifyWorkspace) =>
  Object.entries(capabilities)
    .filter(([, capability]) => capability.available)
    .map(([name]) => name)

const take = async ({ service, seen, deck }: Opened, name?: string) =>
  service.importBeautifySource(seen(), [deck(name)])

const accepted = { acceptedWarningCodes: ["diagram_redraw:2"] }

const accept = async ({ service, seen }: Opened) => {
  const { plan } = await service.loadBeautify(seen().projectId)
  const next = { ...plan!, ...accepted, revision: plan!.revision + 1 }
  return service.reviseBeautifyPlan({ ...seen(), expectedPlanRevision: plan!.revision, plan: next })
}

const originals = ({ project }: Opened) => readdirSync(join(project().projectPath, "sources/originals"))

it("a deck is taken, read and planned, and drawn once its user has accepted what is hard", async () => {
  using test = await openBeautify()
  const { service, seen, project } = test
  expect(available(await service.loadBeautify(test.id))).toEqual(["importSource"])
  expect(available(await service.importBeautifySource(seen(), []))).toEqual(["importSource"])
  await take(test, "First.PPTX")
  const { source, capabilities } = await take(test, "Second.pptx")
  expect([source?.name, capabilities.analyze.available]).toEqual(["Second.pptx", true])

  const planned = await service.analyzeBeautify(seen())
  expect(planned).toMatchObject({ projectStatus: "WAITING_STRATEGY_CONFIRMATION", plan: { revision: 0, pageCount: 2 } })
  expect(planned.capabilities.confirm).toEqual({ available: false, reason: "PLAN_BLOCKED" })
  expect(project()).toMatchObject({ pageCount: 2, canvasFormat: "ppt169" })
  await expect(service.confirmBeautifyPlan({ ...seen(), planRevision: 0 })).rejects.toThrow("must be accepted")

  expect(available(await accept(test))).toEqual(["revise", "confirm"])
  await expect(accept({ ...test, seen: () => ({ projectId: test.id, projectRevision: 0 }) })).rejects.toThrow("stale")
  await service.confirmBeautifyPlan({ ...seen(), planRevision: 1 })
  expect(test.started).toEqual(["PREPARING_RESOURCES"])
})

const withTexts = (lock: BeautifyContentLock, count: number): BeautifyContentLock => {
  const texts = Array.from({ length: count }, (_, index) => ({ id: `text${index}`, text: "7" }))
  return { ...lock, slides: lock.slides.map((slide) => ({ ...slide, texts })) }
}

it.each<[string, DeckRefusal, (test: Opened) => void]>([
  [
    "damaged",
    "DECK_DAMAGED",
    ({ runtime }) => (runtime.read = () => Promise.reject(new UnreadableDeck("the file is damaged"))),
  ],
  [
    "upright",
    "DECK_MISSHAPEN",
    ({ runtime }) => (runtime.read = async () => exampleLock({ width: 720, height: 1280 })),
  ],
  ["too long", "DECK_TOO_LONG", ({ runtime }) => (runtime.read = async () => ({ ...exampleLock(), slideCount: 201 }))],
  ["too full", "DECK_TOO_FULL", ({ runtime }) => (runtime.read = async () => withTexts(exampleLock(), 501))],
])("a deck that is %s is refused at once, and its user picks another", async (_what, refusal, prepare) => {
  using test = await openBeautify()
  const read = test.runtime.read
  prepare(test)
  await expect(take(test)).rejects.toMatchObject({ refusal })
  expect([test.project().status, originals(test)]).toEqual(["CREATED", []])
  test.runtime.read = read
  expect((await take(test)).source?.name).toBe("Old.pptx")
})

it("files that are no deck, or several, are refused before anything is copied", async () => {
  using test = await openBeautify()
  const import_ = (paths: readonly string[]) => test.service.importBeautifySource(test.seen(), paths)
  await expect(import_([test.deck("Old.ppt")])).rejects.toThrow("only PPTX can be imported")
  await expect(import_([test.deck("A.pptx"), test.deck("B.pptx")])).rejects.toThrow("exactly one")
  expect(originals(test)).toEqual([])
})

it("a deck that could not be read is read again, or replaced", async () => {
  using test = await openBeautify()
  const read = test.runtime.read
  await take(test)
  test.runtime.read = () => Promise.reject(new Error("Python is gone"))
  await expect(test.service.analyzeBeautify(test.seen())).rejects.toThrow("Python is gone")
  expect(test.project()).toMatchObject({
    status: "FAILED",
    failure: { failedState: "ANALYZING", task: "beautify-analysis", command: "pptx-intake", message: "Python is gone" },
  })
  test.runtime.read = read
  expect(available(await test.service.loadBeautify(test.id))).toEqual(["importSource", "analyze"])
  expect((await take(test, "Other.pptx")).projectStatus).toBe("IMPORTING")
  expect((await test.service.analyzeBeautify(test.seen())).plan).toBeDefined()
})

it("only one analysis of a deck runs at a time", async () => {
  using test = await openBeautify()
  await take(test)
  const first = test.service.analyzeBeautify(test.seen())
  await expect(test.service.analyzeBeautify(test.seen())).rejects.toThrow("still running")
  expect((await first).plan).toBeDefined()
})

/** Resolves when the services save the project's state for the nth time, which then never ends: their process is dead. */
const deathAtSave = ({ projects }: Opened, nth: number): Promise<void> => {
  const { promise, resolve } = Promise.withResolvers<void>()
  const save = projects.saveState.bind(projects)
  let saves = 0
  vi.spyOn(projects, "saveState").mockImplementation((change) => {
    if (++saves < nth) return save(change)
    resolve()
    return new Promise(() => {})
  })
  return promise
}

it("a project whose application dies while its deck is read, planned or confirmed can be finished", async () => {
  using first = await openBeautify()
  await take(first)
  const reading = deathAtSave(first, 2)
  void first.service.analyzeBeautify(first.seen())
  await reading
  expect(first.project().status).toBe("ANALYZING")

  const second = first.next()
  await second.recover([second.project()])
  expect(available(await second.service.loadBeautify(second.id))).toEqual(["analyze"])
  await second.service.analyzeBeautify(second.seen())

  const third = first.next()
  await accept(third)
  const confirming = deathAtSave(third, 1)
  void third.service.confirmBeautifyPlan({ ...third.seen(), planRevision: 1 })
  await confirming

  const last = first.next()
  const { projectStatus, plan, capabilities } = await last.service.loadBeautify(last.id)
  expect([projectStatus, plan?.status]).toEqual(["WAITING_STRATEGY_CONFIRMATION", "confirmed"])
  expect(capabilities.confirm.available).toBe(true)
  await last.service.confirmBeautifyPlan({ ...last.seen(), planRevision: 1 })
  expect(last.started).toEqual(["PREPARING_RESOURCES"])
})
