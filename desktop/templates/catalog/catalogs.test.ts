import { cpSync, rmSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import sharp from "sharp"
import { describe, expect, it } from "vitest"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { exampleTemplate } from "../testing/exampleTemplates.ts"
import { shippedTemplate, skillRoot } from "../testing/shippedTemplates.ts"
import { readPreview } from "./readPreview.ts"
import { SystemTemplateCatalog } from "./SystemTemplateCatalog.ts"
import { readTemplateDesign } from "./TemplateDesign.ts"
import { UserTemplateCatalog } from "./UserTemplateCatalog.ts"

const runtimeVersion = "6.4.0"

describe("the templates that come along", () => {
  it("are ten, each by the name that it gives itself, with its picture and its folder", async () => {
    const catalog = new SystemTemplateCatalog({ skillRoot, runtimeVersion })
    const { templates, unavailableCount } = await catalog.listSystemTemplates()
    expect([templates.length, unavailableCount]).toEqual([10, 0])
    expect(templates.every(({ preview }) => preview)).toBe(true)
    const roadshow = await catalog.findSystemTemplate("library:deck:roadshow")
    expect(roadshow).toMatchObject({ name: "Roadshow 路演", canvasFormat: "ppt169", pageCount: 12 })
    const { key, id, name, kind } = roadshow!
    const binding = { source: "system", key, id, name, kind, runtimeVersion } as const
    expect(await catalog.resolveSystemTemplateWorkspace(binding)).toBe(shippedTemplate("decks/roadshow"))
    const older = catalog.resolveSystemTemplateWorkspace({ ...binding, runtimeVersion: "6.3.0" })
    await expect(older).rejects.toThrow("runtime version is unavailable")
  })

  it("are listed without those that can't be read, which are counted", async () => {
    using pack = temporaryFolder()
    cpSync(join(skillRoot, "templates"), join(pack.path, "templates"), { recursive: true })
    const at = (path: string) => join(pack.path, "templates", path)
    rmSync(at("brands/index.json"))
    writeFileSync(at("decks/roadshow/templates/design_spec.md"), "---\nkind: style\n---\nkind: deck\n")
    rmSync(at("decks/open-lesson"), { recursive: true })
    const catalog = new SystemTemplateCatalog({ skillRoot: pack.path, runtimeVersion })
    const { templates, unavailableCount } = await catalog.listSystemTemplates()
    expect(templates.filter(({ kind }) => kind === "deck").map(({ id }) => id)).toEqual(["board-review"])
    expect([templates.length, unavailableCount]).toEqual([6, 3])
  })
})

it("the user's own templates stay in the list when their files are gone", async () => {
  const items = [exampleTemplate(), exampleTemplate({ id: "two" })]
  const catalog = new UserTemplateCatalog(
    { listTemplates: async () => ({ items, unreadable: 1 }), findTemplateById: async () => items[1] },
    { isTemplateAvailable: async (id) => id === "one" },
  )
  const { templates, unavailableCount } = await catalog.listUserTemplates()
  expect(templates.map(({ status }) => status)).toEqual(["PUBLISHED", "UNAVAILABLE"])
  expect(unavailableCount).toBe(2)
  expect((await catalog.findUserTemplate("two"))?.status).toBe("UNAVAILABLE")
})

it("a template's folder tells what nobody has written down", async () => {
  expect(await readTemplateDesign(shippedTemplate("decks/board-review"))).toMatchObject({
    canvasFormat: "ppt169",
    pageCount: 12,
    primaryColor: "#14233B",
    pageTypes: expect.arrayContaining(["cover", "data", "ending"]),
  })
})

it("a preview holds its pictures, and large ones no larger than they are seen", async () => {
  const noise = { type: "gaussian", mean: 128, sigma: 30 } as const
  const photograph = await sharp({ create: { width: 2400, height: 1600, channels: 3, background: "gray", noise } })
    .jpeg()
    .toBuffer()
  const page = '<svg xmlns="http://www.w3.org/2000/svg"><image href="../images/asset-001.jpg"/></svg>'
  using template = temporaryFolder({ "templates/01_cover.svg": page, "images/asset-001.jpg": photograph })
  const { dataUrl = "" } = (await readPreview(template.path)) ?? {}
  expect(Buffer.from(dataUrl.split(",")[1] ?? "", "base64").toString()).toContain('href="data:image/webp;base64,')
  expect(dataUrl.length).toBeLessThan(photograph.length / 2)
})
