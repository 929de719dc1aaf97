import { existsSync, renameSync } from "node:fs"
import { join } from "node:path"
import type { UserTemplateDraft } from "@vantelo/contracts/userTemplateDraft"
import { describe, expect, it, vi } from "vitest"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { writeFiles } from "../../testing/temporaryFolder.ts"
import { LocalUserTemplateFileStore } from "../library/LocalUserTemplateFileStore.ts"
import { SqliteUserTemplateRepository } from "../library/SqliteUserTemplateRepository.ts"
import type { AuthoringEvidence, TemplateAnalysis } from "../source/readTemplateSource.ts"
import { exampleDraft, exampleTemplate } from "../testing/exampleTemplates.ts"
import type { TemplateVerdict } from "../validation/validateTemplateDraft.ts"
import { UserTemplateService } from "./UserTemplateService.ts"
import type { TemplateAuthoring } from "./VanteloUserTemplateAuthoringAdapter.ts"

const analysis: TemplateAnalysis = {
  slideCount: 12,
  recommendedKind: "deck",
  hasUsableShape: true,
  warnings: ["2 hidden slides are used as well"],
  retainedContent: ["logo.png"],
}
const passed: TemplateVerdict = { passed: true, issues: [], previewCreated: true }

const design = "---\nkind: deck\ncanvas_format: ppt169\n---\n# Look\n#0B3C49\n"
const cover = '<svg xmlns="http://www.w3.org/2000/svg" data-pptx-page-role="cover"/>'

/** Real storage, with a skill pack and an agent that do as they are told. */
const open = () => {
  const storage = temporaryStorage()
  const repository = new SqliteUserTemplateRepository(storage.database)
  const files = new LocalUserTemplateFileStore(join(storage.path, "templates"))
  writeFiles(storage.path, { "deck.pptx": "deck" })
  const runtime = {
    analyzeTemplate: vi.fn(async () => analysis),
    createTemplate: vi.fn(async () => ({ pages: [] }) as unknown as AuthoringEvidence),
    validateTemplate: vi.fn(async () => passed),
  }
  const author = vi.fn(async ({ draftPath }: TemplateAuthoring) =>
    writeFiles(draftPath, { "templates/design_spec.md": design, "templates/01_cover.svg": cover }),
  )
  const now = () => new Date().toISOString()
  const runtimeVersion = "6.4.0"
  const service = new UserTemplateService({ repository, files, runtime, authoring: { author }, runtimeVersion, now })
  const { signal } = new AbortController()
  const sourcePath = join(storage.path, "deck.pptx")
  const create = (templateId = "one") => service.createDraft({ templateId, sourcePath })
  const make = async () => {
    await create()
    await service.analyze("one", signal)
    await service.confirmBrief("one", "deck")
    await service.generate("one", signal)
    return service.validate("one", signal)
  }
  return Object.assign(storage, { repository, files, runtime, author, service, signal, sourcePath, create, make })
}

describe("a template of one's own", () => {
  it("goes from a deck to the library, with what is known of its pages", async () => {
    using app = open()
    expect(await app.make()).toMatchObject({ status: "WAITING_PUBLICATION", retainedContent: ["logo.png"] })
    await expect(app.service.publish("one", "Quarterly", false)).rejects.toThrow("explicit confirmation")
    const template = await app.service.publish("one", " Quarterly", true)
    expect(template).toMatchObject({
      canvasFormat: "ppt169",
      pageCount: 1,
      pageTypes: ["cover"],
      primaryColor: "#0B3C49",
    })
    expect(template.preview?.dataUrl).toContain("data:image/svg+xml")
    expect(await app.service.publish("one", "Quarterly", true)).toEqual(await app.repository.findTemplateById("one"))
    expect((await app.service.listDrafts()).items).toEqual([])
  })

  it("is published in the end, whatever ended in between", async () => {
    using app = open()
    await app.make()
    const publishDraft = vi.spyOn(app.repository, "publishDraft").mockRejectedValueOnce(new Error("The disk is full"))
    await expect(app.service.publish("one", "Quarterly", true)).rejects.toThrow("The disk is full")
    expect(existsSync(join(app.path, "templates/drafts/one"))).toBe(false)
    expect(await app.service.publish("one", "Quarterly", true)).toMatchObject({ name: "Quarterly", pageCount: 1 })
    expect(publishDraft).toHaveBeenCalledTimes(2)
  })

  it("leaves nothing when it is deleted half published", async () => {
    using app = open()
    await app.make()
    renameSync(join(app.path, "templates/drafts/one"), join(app.path, "templates/library/one"))
    await app.service.deleteDraft("one")
    expect([existsSync(join(app.path, "templates/library/one")), await app.repository.findDraftById("one")]).toEqual([
      false,
      undefined,
    ])
  })

  it("is made anew beside the old one, which keeps what its user has said of it", async () => {
    using app = open()
    await app.make()
    await app.service.publish("one", "Quarterly", true)
    await app.service.editMetadata("one", { name: "Annual", summary: "For the board", scenarioTags: ["board"] })
    await app.service.startUpdate("one", app.sourcePath)
    await expect(app.service.startUpdate("one", app.sourcePath)).rejects.toThrow("already has a draft")
    await app.service.analyze("one", app.signal)
    await app.service.confirmBrief("one", "layout")
    await app.service.generate("one", app.signal)
    await app.service.validate("one", app.signal)
    const { kind, summary, keywords } = await app.service.publish("one", "Annual", true)
    expect({ kind, summary, keywords }).toEqual({ kind: "layout", summary: "For the board", keywords: ["board"] })
  })

  it("tells its author what the checker found, and nothing else", async () => {
    using app = open()
    const finding = { severity: "error", message: "03_data.svg: no title" } as const
    app.runtime.validateTemplate.mockResolvedValueOnce({ passed: false, issues: [finding], previewCreated: false })
    expect(await app.make()).toMatchObject({ status: "FAILED" })
    await app.service.resume("one")
    await app.service.generate("one", app.signal)
    expect(app.author.mock.lastCall?.[0].repairFeedback).toEqual([finding.message])
    await app.service.fail("one", { code: "TEMPLATE_PREVIEW_FAILED", message: "It could not complete" })
    await app.service.resume("one")
    await app.service.generate("one", app.signal)
    expect(app.author.mock.lastCall?.[0].repairFeedback).toEqual([])
  })

  const refused = (message: string): TemplateVerdict => ({
    passed: false,
    issues: [{ severity: "error", message }],
    previewCreated: false,
  })

  it.each<[string, (app: ReturnType<typeof open>) => Promise<unknown>]>([
    ["its user pauses it", ({ service }) => service.pause("one")],
    ["the application ends", ({ service }) => service.recover()],
    ["its agent fails", ({ service }) => service.fail("one", { code: "TEMPLATE_GENERATION_FAILED", message: "Gone" })],
    [
      "its check takes too long",
      async ({ service, runtime, signal }) => {
        await service.generate("one", signal)
        runtime.validateTemplate.mockResolvedValueOnce(refused("Template validation failed: validation timed out"))
        await service.validate("one", signal)
      },
    ],
  ])("is repaired from what the checker found, also after %s twice", async (_what, breakOff) => {
    using app = open()
    app.runtime.validateTemplate.mockResolvedValueOnce(refused("03_data.svg: no title"))
    await app.make()
    for (let time = 0; time < 2; time++) {
      await app.service.resume("one")
      await breakOff(app)
    }
    await app.service.resume("one")
    await app.service.generate("one", app.signal)
    expect(app.author.mock.lastCall?.[0].repairFeedback).toContain("03_data.svg: no title")
    const { warnings } = await app.service.validate("one", app.signal)
    expect(warnings.filter(({ severity }) => severity === "error")).toEqual([])
  })

  it("stays paused, whatever its agent still says", async () => {
    using app = open()
    await app.create()
    await app.service.analyze("one", app.signal)
    await app.service.confirmBrief("one", "deck")
    app.author.mockImplementationOnce(async ({ onProgress }) => {
      await onProgress({
        phase: "GENERATING_STRUCTURE",
        lastActivityAt: "2026-03-01T09:00:00.000Z",
        completedPages: 1,
        totalPages: 2,
      })
      expect((await app.repository.findDraftById("one"))?.activity).toMatchObject({ completedPages: 1 })
      await app.service.pause("one")
      await onProgress({ phase: "SUBMITTING_RESULT", lastActivityAt: "2026-03-01T09:01:00.000Z" })
    })
    await expect(app.service.generate("one", app.signal)).rejects.toThrow("must be GENERATING")
    expect(await app.repository.findDraftById("one")).toMatchObject({ status: "PAUSED", pausedFrom: "GENERATING" })
  })

  it("of an unusual shape can't have pages", async () => {
    using app = open()
    app.runtime.analyzeTemplate.mockResolvedValueOnce({ ...analysis, hasUsableShape: false, recommendedKind: "style" })
    await app.create()
    await app.service.analyze("one", app.signal)
    await expect(app.service.confirmBrief("one", "deck")).rejects.toThrow("neither 16:9 nor 4:3")
    const confirmed = await app.service.confirmBrief("one", "style")
    expect(confirmed).toMatchObject({ status: "GENERATING", retainedContent: [] })
  })

  it.each([
    [20, []],
    [21, ["TEMPLATE_SLIDES_LEFT_OUT"]],
  ])("with %i slides says whether some are left out", async (slideCount, codes) => {
    using app = open()
    app.runtime.analyzeTemplate.mockResolvedValueOnce({ ...analysis, slideCount, warnings: [] })
    await app.create()
    const { warnings } = await app.service.analyze("one", app.signal)
    expect(warnings.map(({ code }) => code)).toEqual(codes)
  })
})

it("only one template is worked on, and one that waits for an answer counts", async () => {
  using app = open()
  await app.create()
  await app.service.analyze("one", app.signal)
  await expect(app.create("two")).rejects.toThrow("Another template task is active")
  expect(existsSync(join(app.path, "templates/drafts/two"))).toBe(false)
  await app.service.pause("one")
  await app.create("two")
  await expect(app.service.resume("one")).rejects.toThrow("Another template task is active")
})

const error = (code: string, message: string) => ({ severity: "error", code, message }) as const
const degradable = "02_a.svg: slot has unsupported data-pptx-placeholder='gauge'"

it.each<[string, Partial<UserTemplateDraft>, string, string]>([
  ["never read", { recommendation: undefined }, "ANALYZING", "ANALYZING_SOURCE"],
  [
    "of an earlier version",
    { warnings: [error("TEMPLATE_VALIDATION_ERROR_1", degradable)] },
    "VALIDATING",
    "VALIDATING_TEMPLATE",
  ],
  ["refused", { warnings: [error("TEMPLATE_VALIDATION_ERROR_1", "No title")] }, "GENERATING", "PREPARING_TEMPLATE"],
])("a failed draft that was %s goes on with what is missing", async (_what, fields, status, phase) => {
  using app = open()
  await app.repository.saveDraft(exampleDraft({ status: "FAILED", ...fields }))
  expect(await app.service.resume("one")).toMatchObject({ status, activity: { phase } })
})

it("templates and drafts of an earlier version go on with the skill pack that there is", async () => {
  using app = open()
  const old = { runtimeVersion: "5.1.0" }
  await app.repository.saveTemplate(exampleTemplate({ ...old, status: "NEEDS_UPDATE" }))
  expect(await app.service.startUpdate("one", app.sourcePath)).toMatchObject({ runtimeVersion: "6.4.0" })
  await app.service.pause("one")
  await app.repository.saveDraft(exampleDraft({ ...old, id: "two", status: "PAUSED", pausedFrom: "GENERATING" }))
  expect(await app.service.resume("two")).toMatchObject({ runtimeVersion: "6.4.0" })
})

it("a start pauses what an ended run was at", async () => {
  using app = open()
  await app.repository.saveDraft(exampleDraft({ status: "VALIDATING" }))
  await app.service.recover()
  expect(await app.repository.findDraftById("one")).toMatchObject({ status: "PAUSED", pausedFrom: "VALIDATING" })
})
