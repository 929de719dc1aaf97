import { readdirSync, readFileSync, symlinkSync } from "node:fs"
import { join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { finalPayload, stage1Payload } from "@vantelo/contracts/testing/confirmUiDocuments"
import { afterAll, beforeAll, describe, expect, it } from "vitest"
import { LocalStandardConfirmationArtifacts } from "../workflows/standard/LocalStandardConfirmationArtifacts.ts"
import { temporaryStorage } from "../storage/testing/temporaryStorage.ts"
import { writeFiles } from "../testing/temporaryFolder.ts"
import { DazUrezidRuntimeAdapter } from "./DazUrezidRuntimeAdapter.ts"
import { FixedPythonProcess } from "./process/FixedPythonProcess.ts"
import { DECK_COMMANDS } from "./skillPack/PythonRunner.ts"
import { pythonExecutable } from "./testing/pythonExecutable.ts"
import { realSkillPack } from "./testing/realSkillPack.ts"

let pack: Awaited<ReturnType<typeof realSkillPack>>
let adapter: DazUrezidRuntimeAdapter
beforeAll(async () => {
  pack = await realSkillPack()
  adapter = new DazUrezidRuntimeAdapter(pack.resolver, { pythonExecutable })
})
afterAll(() => pack[Symbol.dispose]())

const page = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720" data-pptx-page-role="cover">
  <rect id="background" x="0" y="0" width="1280" height="720" fill="#FFFFFF"/>
  <g id="title" data-pptx-bounds="80 60 1120 80">
    <text id="words" x="80" y="110" font-family="Arial" font-size="40" fill="#111111">Board meeting</text>
  </g>
</svg>`

const strategy = {
  audience: "The board",
  communicationIntent: "Decide on the budget",
  audienceOutcome: "They agree",
  coreMessage: "It pays",
  deliveryContext: "A meeting",
  artifactAfterlife: "Minutes",
}

const documentOf = ({ projectPath }: ProjectSnapshot, name: string) =>
  JSON.parse(readFileSync(join(projectPath, "confirm_ui", name), "utf8"))

type Trial = (project: ProjectSnapshot) => Promise<unknown>

/** Runs a script on files of a project, as the workflows for existing decks do. */
const runOn = async (project: ProjectSnapshot, script: string, ...words: readonly string[]) => {
  const { skillRoot } = await adapter.resolveRuntime(project)
  const paths = words.map((word) => (word.includes("/") ? join(project.projectPath, word) : word))
  const ended = await new FixedPythonProcess({ pythonExecutable, skillRoot }).run(script, script, paths)
  expect(ended).toMatchObject({ exitCode: 0, stderr: "" })
  return ended.stdout
}

/** The one deck that was exported before. */
const exportedDeck = ({ projectPath }: ProjectSnapshot) =>
  `.workflow-staging/${readdirSync(join(projectPath, ".workflow-staging")).find((name) => name.endsWith(".pptx"))}`

/** A use of each script that the manifest names: who declares another one adds how it is used. */
const trials: Readonly<Record<string, Trial>> = {
  attribution_guard: (project) => adapter.assertAttribution(project),
  svg_quality_checker: async (project) => {
    const details = { canvasFormat: "ppt169", expectedFiles: ["01_cover.svg"] }
    expect(await adapter.preflightPage(project, { svg: page, canvasFormat: "ppt169" })).toMatchObject({ passed: true })
    expect(await adapter.checkQuality(project, details)).toMatchObject({ passed: true, checkedPages: 1 })
  },
  svg_to_pptx: async (project) => {
    const details = { version: 1, expectedPageCount: 1 }
    expect(await adapter.exportPptx(project, details)).toMatchObject({ pageCount: 1, postflightStatus: "passed" })
  },
  pptx_to_svg: async (project) => {
    const words = ["-o", "sources/converted", "--inheritance-mode", "both", "--roundtrip"]
    await runOn(project, DECK_COMMANDS.pptxToSvg, exportedDeck(project), ...words)
    const page = join(project.projectPath, "sources/converted/authoring-svg-flat/slide_001.svg")
    expect(readFileSync(page, "utf8")).toContain("Board meeting")
  },
  pptx_delivery_check: async (project) => {
    const found = await runOn(project, DECK_COMMANDS.pptxDeliveryCheck, exportedDeck(project))
    expect(JSON.parse(found)).toEqual({ errors: [], advisories: [], slides: { count: 1 } })
  },
  svg_authoring_view: (project) =>
    runOn(project, "scripts/svg_authoring_view.py", "svg_output/01_cover.svg", "-o", "validation/view.html"),
  confirm_ui_server: async (project) => {
    const { id } = await adapter.startConfirmation(project)
    await adapter.stopConfirmation(id)
    await expect(adapter.completeTemplateSelection(project)).rejects.toMatchObject({
      code: "TEMPLATE_HANDOFF_FAILED",
      message: "DAZ Urezid template handoff failed: the strategy has not been confirmed yet",
    })
  },
}

describe("the skill pack of the sources", () => {
  it("is accepted, and every script that its manifest names does its work", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject()
    writeFiles(project.projectPath, { "svg_output/01_cover.svg": page })
    expect(await adapter.capabilities(project)).toContain("generate-pptx.quick")

    const surface = pack.manifest.versions["6.4.0"]?.contract_surface ?? {}
    const scripts = Object.entries(surface).filter(([, path]) => String(path).endsWith(".py"))
    expect(scripts.map(([name]) => name).toSorted()).toEqual(Object.keys(trials).toSorted())
    for (const [name] of scripts) await trials[name]?.(project)
  })
})

describe("a confirmation", () => {
  it("leads from the strategy to the design", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject({ language: "zh-CN" })
    const artifacts = new LocalStandardConfirmationArtifacts()
    const { id, ...session } = await adapter.startConfirmation(project)
    expect(session).toEqual({ projectId: project.id, runtimeVersion: "6.4.0" })
    await expect(adapter.recommendations(id)).rejects.toMatchObject({ name: "DazUrezidRecommendationsPendingError" })

    await artifacts.prepareStage1({ project, strategy })
    const offered = await adapter.recommendations(id)
    expect(offered).toMatchObject({ stage: "stage1", audience: { value: "The board" } })
    const template_selection = { mode: "free_design" as const, selection_keys: [] }
    await adapter.confirm(id, { ...stage1Payload, template_selection })
    await adapter.completeTemplateSelection(project)
    expect(documentOf(project, "template_selection.json")).toMatchObject({ mode: "free_design", selections: [] })
    await expect(adapter.recommendations(id)).rejects.toMatchObject({ name: "DazUrezidRecommendationsPendingError" })

    await artifacts.prepareStage2({ project, pageCount: 12 })
    expect(await adapter.recommendations(id)).toMatchObject({ stage: "stage2", page_count: { value: "12" } })
    const behaviour = "[vantelo-template-adaptation:dense]\n  Follow it \n"
    await adapter.confirm(id, { ...finalPayload, mode: "custom", mode_behavior: behaviour })
    expect(documentOf(project, "result.json")).toMatchObject({ status: "confirmed", mode_behavior: behaviour })
    await adapter.stopConfirmation(id)
    await expect(adapter.recommendations(id)).rejects.toMatchObject({ code: "CONFIRMATION_NOT_FOUND" })
  })

  it("runs once for each project, by whatever path it is reached", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject()
    const link = join(storage.path, "link")
    symlinkSync(project.projectPath, link)
    const busy = { code: "CONFIRMATION_START_FAILED", message: expect.stringContaining("already active") }
    const linked = { ...project, id: "other", projectPath: link }
    // Whose path is found out first is chance.
    const starts = await Promise.allSettled([adapter.startConfirmation(project), adapter.startConfirmation(linked)])
    const [refused] = starts.flatMap((start) => (start.status === "rejected" ? [start.reason] : []))
    const [id = ""] = starts.flatMap((start) => (start.status === "fulfilled" ? [start.value.id] : []))
    expect(refused).toMatchObject(busy)
    await expect(adapter.startConfirmation(linked)).rejects.toMatchObject(busy)
    await adapter.stopConfirmation(id)
    await adapter.stopConfirmation((await adapter.startConfirmation(linked)).id)
  })
})
