import { cleanup, fireEvent, screen, within } from "@solidjs/testing-library"
import { afterEach, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest"
import type { ExampleWorld } from "../testing/exampleBridge.ts"
import { exampleDraft } from "../testing/exampleDraft.ts"
import { exampleProject } from "../testing/exampleProjects.ts"
import { exampleRuns } from "../testing/exampleRuns.ts"
import { exampleTemplateDrafts } from "../testing/exampleTemplates.ts"
import { enter, later, openPage, press, reportMedia, see, settled, t } from "../testing/openPage.tsx"
import { VanteloDesktopRoot } from "./VanteloDesktopRoot.tsx"
import { loadLaterScreens } from "./laterScreens.ts"

beforeAll(loadLaterScreens)

const dark = "(prefers-color-scheme: dark)"
const compact = "(max-width: 720px)"

const open = async (world: Partial<ExampleWorld> = {}) => {
  const api = openPage(() => <VanteloDesktopRoot />, world)
  await settled()
  return api
}
const theme = () => document.documentElement.dataset.theme
const sidebar = () => screen.getByRole("button", { name: /sidebar/ }).getAttribute("aria-expanded")

beforeEach(() => {
  localStorage.clear()
  for (const condition of [dark, compact]) reportMedia(condition, false)
  vi.spyOn(navigator, "languages", "get").mockReturnValue(["en-GB"])
})
afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
})

it("follows the system's theme until the user chooses one, and remembers the choice", async () => {
  await open()
  expect(theme()).toBe("light")
  reportMedia(dark, true)
  expect(theme()).toBe("dark")

  await press(t("shell.nav.settings"))
  await press(/Always light/)
  expect(theme()).toBe("light")
  await open()
  expect(theme()).toBe("light")

  await press(t("shell.nav.settings"))
  await press(/Follows this device/)
  expect([theme(), localStorage.getItem("vantelo.appearance")]).toEqual(["dark", "system"])
})

it("remembers the sidebar of a wide window only", async () => {
  await open()
  await press(t("shell.sidebar.collapse"))
  await open()
  expect(sidebar()).toBe("false")
  await press(t("shell.sidebar.expand"))
  expect(localStorage.getItem("vantelo.sidebar")).toBe("expanded")

  reportMedia(compact, true)
  expect(sidebar()).toBe("false")
  await press(t("shell.sidebar.expand"))
  await press(t("shell.sidebar.collapse"))
  expect(localStorage.getItem("vantelo.sidebar")).toBe("expanded")
  await press(t("shell.sidebar.expand"))
  reportMedia(compact, false)
  expect(sidebar()).toBe("true")
  reportMedia(compact, true)
  expect(sidebar()).toBe("false")
})

it("works without a storage", async () => {
  vi.spyOn(Storage.prototype, "getItem").mockImplementation(() => {
    throw new Error("denied")
  })
  vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new Error("denied")
  })
  await open()
  await press(t("shell.sidebar.collapse"))
  expect(sidebar()).toBe("false")
})

it("names the window after its view", async () => {
  await open()
  expect(document.title).toBe("Vantelo")
  await press(t("shell.nav.settings"))
  expect(document.title).toBe("Vantelo · Settings")
  await press(t("shell.sidebar.new"))
  expect(document.title).toBe("Vantelo · New project")
})

it("leaves people where they went while their project was being opened or made", async () => {
  const api = await open()
  const { projects } = api.world
  const context = { project: projects[3]!, workspace: "quick-generate" } as const
  const answer = later<{ schemaVersion: 1; ok: true; data: typeof context }>()
  vi.spyOn(api.vanteloProjects, "open").mockReturnValue(answer.promise)
  vi.spyOn(api.vanteloProjects, "create").mockReturnValue(answer.promise)
  await press(/^Q3 board review/)
  await press(t("shell.nav.settings"))
  await press(t("shell.sidebar.new"))
  await enter(t("shell.create.name"), "Pricing")
  fireEvent.submit(screen.getByLabelText(t("shell.create.name")))
  await press(t("shell.nav.settings"))
  answer.answer({ schemaVersion: 1, ok: true, data: context })
  await see(context.project.name)
  expect(document.title).toBe("Vantelo · Settings")
})

it("lists a project that was made after its form had been left", async () => {
  const api = await open()
  const { create } = api.vanteloProjects
  const answer = later<void>()
  vi.spyOn(api.vanteloProjects, "create").mockImplementation((input) => answer.promise.then(() => create(input)))
  await press(t("shell.nav.settings"))
  await press(t("shell.sidebar.new"))
  await enter(t("shell.create.name"), "Tides")
  fireEvent.submit(screen.getByLabelText(t("shell.create.name")))
  await press(t("shell.nav.projects"))
  answer.answer()
  await see("Tides")
  expect(document.title).toBe("Vantelo")
})

it("offers polishing exactly where the application says that the slides are finished", async () => {
  const titles = [
    [false, "calibration.emptyProject.title"],
    [true, "calibration.title"],
  ] as const
  for (const [hasFinishedSlides, title] of titles) {
    const project = exampleProject({ status: "GENERATING", latestExportId: "export-1" })
    await open({ projects: [project], active: { projectId: project.id, workspace: "calibration", hasFinishedSlides } })
    await screen.findByRole("heading", { name: t(title) })
  }
})

it("shows the slides to somebody who waits for them where they will be polished", async () => {
  vi.useFakeTimers({ toFake: ["setInterval"] })
  onTestFinished(() => void vi.useRealTimers())
  const project = exampleProject({ status: "GENERATING" })
  const active = { projectId: project.id, workspace: "calibration", hasFinishedSlides: false } as const
  const api = await open({ projects: [project], active, run: exampleRuns().done })
  await see(t("calibration.emptyProject.title"))
  expect(api.world.active).toMatchObject({ workspace: "calibration" })
  vi.advanceTimersByTime(2000)
  await screen.findByRole("heading", { name: t("calibration.title") })
})

it("leads a new user to the choice of a model before a deck can fail, and back to what they wrote", async () => {
  const project = exampleProject({ status: "CREATED" })
  await open({
    model: undefined,
    projects: [project],
    active: { projectId: project.id, workspace: "quick-generate" },
  })
  await see(t("quickGenerate.modelMissing.title"))
  await enter(t("quickGenerate.prompt.label"), "Why the sea comes back")
  fireEvent.click(within(screen.getByRole("main")).getByRole("button", { name: t("shell.nav.settings") }))
  await settled()
  expect(document.activeElement?.id).toBe("settings-model")

  const values = { provider: "Northwind", modelId: "composer", baseUrl: "https://api.northwind.example", apiKey: "key" }
  for (const [field, value] of Object.entries(values)) {
    await enter(t(`shell.settings.model.${field as keyof typeof values}`), value)
  }
  await press(t("shell.settings.model.save"))
  fireEvent.click(screen.getAllByRole("button", { name: t("shell.settings.return") })[0]!)
  expect((await screen.findByLabelText<HTMLTextAreaElement>(t("quickGenerate.prompt.label"))).value).toBe(
    "Why the sea comes back",
  )
  await settled()
  expect(screen.queryByText(t("quickGenerate.modelMissing.title"))).toBeNull()
})

it("asks nobody to choose a model who has started the application with one", async () => {
  const project = exampleProject({ status: "CREATED" })
  const active = { projectId: project.id, workspace: "quick-generate" } as const
  await open({ model: undefined, hasModelOfItsOwn: true, projects: [project], active })
  await see(t("quickGenerate.submit"))
  await settled()
  expect(screen.queryByText(t("quickGenerate.modelMissing.title"))).toBeNull()
})

it("shows the newest unfinished template while no project is open, and pauses it", async () => {
  const api = await open({ drafts: [exampleDraft("GENERATING")] })
  await see(t("templateCreate.stage.generating"))
  expect(screen.queryByText(t("templateCreate.paused.note"))).toBeNull()
  await press(t("templateCreate.pause"))
  await see(t("templateCreate.stage.generating"))
  await see(t("templateCreate.paused.note"))
  expect(screen.queryByRole("button", { name: t("templateCreate.pause") })).toBeNull()
  expect(api.world.drafts[0]!.status).toBe("PAUSED")

  await press(t("templateCreate.openTask"))
  screen.getByRole("button", { name: t("templateCreate.returnToTask") })
  await press(t("shell.nav.projects"))
  await press(/^Q3 board review/)
  expect(screen.queryByText(t("templateCreate.stage.generating"))).toBeNull()
})

it("leads from the navigation to the list of templates, whatever was opened there before", async () => {
  await open({ drafts: [exampleTemplateDrafts().paused] })
  await press(t("templateCreate.openTask"))
  await see(t("templateCreate.paused.title"))
  await press(t("shell.nav.templates"))
  await screen.findByLabelText(t("templateCenter.search.label"))
  await press(t("templateCreate.returnToTask"))
  await see(t("templateCreate.paused.title"))
  await press(t("shell.nav.projects"))
  await press(t("shell.nav.templates"))
  await screen.findByLabelText(t("templateCenter.search.label"))
})

it("speaks the platform's language until the stored choice is known, and hands native texts over once", async () => {
  vi.resetModules()
  const fresh = await import("./VanteloDesktopRoot.tsx")
  vi.spyOn(navigator, "language", "get").mockReturnValue("zh-CN")
  const api = openPage(
    (made) => {
      vi.spyOn(made, "setNativeTranslations")
      return <fresh.VanteloDesktopRoot />
    },
    { language: "en" },
  )
  expect(document.documentElement.lang).toBe("zh-CN")
  screen.getByRole("button", { name: "收起侧栏" })
  await screen.findByRole("button", { name: t("shell.sidebar.collapse") })
  expect(document.documentElement.lang).toBe("en")
  await press(t("shell.nav.settings"))
  expect(api.setNativeTranslations).toHaveBeenCalledOnce()
})
