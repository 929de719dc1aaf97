import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import type { ProjectSnapshot } from "@vantelo/contracts/project"
import { finalPayload, stage1Payload } from "@vantelo/contracts/testing/confirmUiDocuments"
import { exampleBinding } from "@vantelo/contracts/testing/exampleProject"
import { templateAdaptationBehavior, templateAdaptationPolicies } from "@vantelo/contracts/templateAdaptation"
import { someDigest, someTime } from "@vantelo/contracts/testing/samples"
import { describe, expect, it } from "vitest"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { LocalStandardConfirmationArtifacts } from "./LocalStandardConfirmationArtifacts.ts"

const strategy = {
  audience: "The board",
  communicationIntent: "Decide on the budget",
  audienceOutcome: "They agree",
  coreMessage: "It pays",
  deliveryContext: "A meeting",
  artifactAfterlife: "Minutes",
}

const fileOf = ({ projectPath }: ProjectSnapshot, name: string) => join(projectPath, "confirm_ui", name)
const readDocument = (project: ProjectSnapshot, name: string) => JSON.parse(readFileSync(fileOf(project, name), "utf8"))
const writeDocument = (project: ProjectSnapshot, name: string, document: unknown) =>
  writeFileSync(fileOf(project, name), JSON.stringify(document))

const confirmStage1 = (project: ProjectSnapshot, primary_language = "en") =>
  writeDocument(project, "result.json", {
    ...stage1Payload,
    primary_language,
    status: "stage1-confirmed",
    confirmed_at: someTime,
  })

const selectTemplates = (project: ProjectSnapshot, fields: object = {}) =>
  writeDocument(project, "template_selection.json", {
    schema_version: 1,
    phase: "template",
    status: "confirmed",
    mode: "templates",
    selections: [
      { source: "library", kind: "brand", id: "ours", workspace_root: "/skill/brand" },
      { source: "explicit", kind: "layout", workspace_root: "/templates/1" },
    ],
    options_sha256: someDigest,
    selection_sha256: someDigest,
    confirmed_at: someTime,
    ...fields,
  })

const inEnglish =
  'All pages will follow the confirmed template set "ours、layout", using the installed kind-qualified specs under templates/ and filling content page by page from the outline.'
const inChinese =
  "全部页面将按已确认的模板组合「ours、layout」生成：按种类读取项目内已安装的模板规范（templates/design_spec.brand.<id>.md、design_spec.layout.<id>.md），内容按大纲逐页填充。"

describe("the first stage of the confirmation", () => {
  it("offers the user's templates and the strategy that the agent found", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject({ language: "zh-CN" })
    const artifacts = new LocalStandardConfirmationArtifacts({
      listUserTemplateWorkspaces: async () => ["/templates/1", "/templates/2/../1", "/templates/2"],
    })
    await artifacts.prepareStage1({ project, strategy })
    expect(readFileSync(fileOf(project, "template_options.json"), "utf8")).toBe(`{
  "schema_version": 1,
  "phase": "template",
  "lang": "zh",
  "default_mode": "templates",
  "explicit_workspace_roots": [
    "/templates/1",
    "/templates/2"
  ]
}
`)
    expect(readDocument(project, "recommendations.stage1.json")).toEqual({
      stage: "stage1",
      lang: "zh",
      primary_language: "zh-CN",
      recommend: { canvas: "ppt169" },
      audience: { value: "The board" },
      communication_intent: { value: "Decide on the budget" },
      audience_outcome: { value: "They agree" },
      core_message: { value: "It pays" },
      delivery_context: { value: "A meeting" },
      artifact_afterlife: { value: "Minutes" },
      content_divergence: { value: "" },
    })
    await new LocalStandardConfirmationArtifacts().prepareStage1({ project, strategy })
    const without = { default_mode: "free_design", explicit_workspace_roots: [] }
    expect(readDocument(project, "template_options.json")).toMatchObject(without)
    expect(readdirSync(join(project.projectPath, "confirm_ui"))).toHaveLength(2)
  })

  it("offers a project that is bound to a template nothing else", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject({ template: exampleBinding })
    const workspacesAt = (path: string) =>
      new LocalStandardConfirmationArtifacts({
        resolveTemplateWorkspace: async () => path,
        listUserTemplateWorkspaces: async () => ["/templates/1"],
      }).templateWorkspaces(project)
    expect(await workspacesAt("/project/templates/")).toEqual(["/project/templates"])
    await expect(workspacesAt("templates")).rejects.toThrow("Template workspace path must be absolute")
    const unable = new LocalStandardConfirmationArtifacts().prepareStage1({ project, strategy })
    await expect(unable).rejects.toThrow("Project template resolver is unavailable")
  })

  it("writes neither through links nor over anything but files", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject()
    const artifacts = new LocalStandardConfirmationArtifacts()
    const outside = join(storage.path, "outside")
    mkdirSync(outside)
    writeFileSync(join(outside, "file"), "mine")
    const target = fileOf(project, "recommendations.stage1.json")
    const refused = "Confirmation artifact target must be a regular file"
    symlinkSync(join(outside, "file"), target)
    await expect(artifacts.prepareStage1({ project, strategy })).rejects.toThrow(refused)
    rmSync(target)
    mkdirSync(target)
    await expect(artifacts.prepareStage1({ project, strategy })).rejects.toThrow(refused)
    expect(readdirSync(fileOf(project, "."))).toEqual(["recommendations.stage1.json", "template_options.json"])
    rmSync(fileOf(project, "."), { recursive: true })
    symlinkSync(outside, fileOf(project, "."))
    await expect(artifacts.prepareStage1({ project, strategy })).rejects.toThrow("escapes the Project")
    expect(readdirSync(outside)).toEqual(["file"])
    expect(readFileSync(join(outside, "file"), "utf8")).toBe("mine")
  })
})

describe("the second stage of the confirmation", () => {
  const artifacts = new LocalStandardConfirmationArtifacts()

  it("offers three designs for 8 to 40 pages", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject()
    confirmStage1(project)
    for (const pageCount of [7, 41, 8.5]) {
      await expect(artifacts.prepareStage2({ project, pageCount })).rejects.toThrow("page count must be 8 to 40")
    }
    selectTemplates(project, { mode: "free_design", selections: [] })
    for (const pageCount of [8, 40]) await artifacts.prepareStage2({ project, pageCount })
    const document = readDocument(project, "recommendations.stage2.json")
    expect(document).toMatchObject({ page_count: { value: "40" }, audience: { value: "The board" }, lang: "en" })
    expect(document.template_application).toBeUndefined()
    const directions = document.design_directions.candidates.map(({ id }: { id: string }) => id)
    expect(directions).toEqual(["executive-clarity", "editorial-evidence", "bold-signal"])
  })

  it("with templates offers the ways to follow them", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject()
    confirmStage1(project, "zh-CN")
    selectTemplates(project)
    await artifacts.prepareStage2({ project, pageCount: 12 })
    const document = readDocument(project, "recommendations.stage2.json")
    expect(document.template_application).toEqual({ value: inChinese })
    expect(document.design_directions.candidates).toMatchObject(
      templateAdaptationPolicies.map((policy) => ({
        id: policy.id,
        name_zh: policy.name,
        mode_behavior_zh: templateAdaptationBehavior(policy),
      })),
    )
  })

  it("with a brand or a style alone offers ways to tell the story, since there are no pages to follow", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject()
    confirmStage1(project)
    const workspace_root = "/pack/templates/brands/tern-ferries"
    selectTemplates(project, { selections: [{ source: "library", kind: "brand", id: "tern-ferries", workspace_root }] })
    await artifacts.prepareStage2({ project, pageCount: 12 })
    const document = readDocument(project, "recommendations.stage2.json")
    expect(document.template_application.value).toContain("tern-ferries")
    expect(document.design_directions.candidates[0]).toMatchObject({
      id: "executive-clarity",
      name_en: "Figures first",
    })
  })

  it("follows a confirmed first stage only", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject()
    await expect(artifacts.prepareStage2({ project, pageCount: 12 })).rejects.toThrow("ENOENT")
    writeDocument(project, "result.json", { ...finalPayload, status: "confirmed", confirmed_at: someTime })
    const final = artifacts.prepareStage2({ project, pageCount: 12 })
    await expect(final).rejects.toThrow("Stage 2 requires a confirmed Stage 1 result")
    confirmStage1(project)
    selectTemplates(project, { selections: [] })
    const damaged = artifacts.prepareStage2({ project, pageCount: 12 })
    await expect(damaged).rejects.toThrow("template mode requires a selection")
  })

  it("learns of templates that were chosen after it was prepared, once", async () => {
    using storage = temporaryStorage()
    const project = await storage.addProject()
    await artifacts.ensureStage2TemplateApplication({ project })
    confirmStage1(project)
    await artifacts.prepareStage2({ project, pageCount: 12 })
    const prepared = readDocument(project, "recommendations.stage2.json")
    await artifacts.ensureStage2TemplateApplication({ project })
    expect(readDocument(project, "recommendations.stage2.json")).toEqual(prepared)
    selectTemplates(project)
    await artifacts.ensureStage2TemplateApplication({ project })
    const completed = { ...prepared, template_application: { value: inEnglish } }
    expect(readDocument(project, "recommendations.stage2.json")).toEqual(completed)
    confirmStage1(project, "zh")
    await artifacts.ensureStage2TemplateApplication({ project })
    expect(readDocument(project, "recommendations.stage2.json")).toEqual(completed)
  })
})
