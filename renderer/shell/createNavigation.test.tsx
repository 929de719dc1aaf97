import { createRoot, flush } from "solid-js"
import { beforeEach, describe, expect, it, vi } from "vitest"
import type { VanteloProjectContext } from "@vantelo/contracts/projectChannels"
import { createExampleBridge } from "../testing/exampleBridge.ts"
import { later, settled } from "../testing/openPage.tsx"
import { createNavigation, type Navigation } from "./createNavigation.ts"

let api: ReturnType<typeof createExampleBridge>
let navigation: Navigation

const start = async (active?: ReturnType<typeof createExampleBridge>["world"]["active"]) => {
  api = createExampleBridge({ active })
  for (const call of ["setWorkspace", "leaveWorkspace"] as const) vi.spyOn(api.vanteloProjects, call)
  createRoot(() => (navigation = createNavigation(api.vanteloProjects)))
  flush()
  await settled()
}
const go = async (view: Parameters<Navigation["navigate"]>[0]) => {
  void navigation.navigate(view)
  await settled()
}
const place = () => [navigation.view(), navigation.active()?.project.id]
const inProject = { projectId: "project-00", workspace: "calibration" } as const
const context = async (id: string) => ((await api.vanteloProjects.open(id)) as { data: VanteloProjectContext }).data

beforeEach(() => start())

it("opens the last project in its last view", async () => {
  expect([place(), navigation.restoring(), navigation.serviceError()]).toEqual([["home", undefined], false, false])
  await start(inProject)
  expect(place()).toEqual(["calibration", "project-00"])
})

it("keeps a project open beside templates and settings, and leaves it once on the way home", async () => {
  await start(inProject)
  await go("templates")
  await go("settings")
  expect(place()).toEqual(["settings", "project-00"])
  expect(api.vanteloProjects.leaveWorkspace).not.toHaveBeenCalled()
  void navigation.navigate("home")
  await go("home")
  expect(place()).toEqual(["home", undefined])
  expect(api.vanteloProjects.leaveWorkspace).toHaveBeenCalledOnce()
})

it("says so when a project can't be left or its page not opened, and stays", async () => {
  await start(inProject)
  vi.mocked(api.vanteloProjects.leaveWorkspace).mockRejectedValueOnce(new Error("offline"))
  await go("new")
  expect([place(), navigation.serviceError()]).toEqual([["calibration", "project-00"], true])
  vi.mocked(api.vanteloProjects.setWorkspace).mockRejectedValueOnce(new Error("offline"))
  await go("quick-generate")
  expect([place(), navigation.serviceError()]).toEqual([["calibration", "project-00"], true])
  await go("quick-generate")
  expect([place(), navigation.serviceError()]).toEqual([["quick-generate", "project-00"], false])
})

it("begins a project of the workflow whose page was asked for", async () => {
  await go("native-fill")
  expect([place(), navigation.creation().workflow]).toEqual([["new", undefined], "fill-native-pptx"])
})

it("goes nowhere while an edit may be lost, not even to the page that shows it", async () => {
  await start(inProject)
  navigation.setUnsafe(true)
  flush()
  for (const view of ["home", "new", "settings", "quick-generate", "calibration"] as const) await go(view)
  expect(place()).toEqual(["calibration", "project-00"])
  expect(api.vanteloProjects.setWorkspace).not.toHaveBeenCalled()
  expect(api.vanteloProjects.leaveWorkspace).not.toHaveBeenCalled()
})

describe("an answer that comes late", () => {
  it("doesn't pull people out of the settings, where the project's tabs wait for them", async () => {
    const arrive = navigation.arrival()
    const opened = await context("project-03")
    await go("settings")
    arrive(opened)
    await settled()
    expect(place()).toEqual(["settings", "project-03"])
  })

  it("leaves a project again that nobody waits for any more", async () => {
    const arrive = navigation.arrival()
    const opened = await context("project-03")
    await go("new")
    arrive(opened)
    await settled()
    expect([place(), api.world.active]).toEqual([["new", undefined], undefined])
  })

  it("loses to the tab that was chosen last", async () => {
    await start({ projectId: "project-00", workspace: "quick-generate" })
    const slow = later<Awaited<ReturnType<typeof api.vanteloProjects.setWorkspace>>>()
    const answer = await api.vanteloProjects.setWorkspace("project-00", "calibration")
    vi.mocked(api.vanteloProjects.setWorkspace).mockReturnValueOnce(slow.promise)
    await go("calibration")
    await go("quick-generate")
    slow.answer(answer)
    await settled()
    expect(place()).toEqual(["quick-generate", "project-00"])
  })
})
