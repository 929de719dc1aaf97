import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { beforeEach, describe, expect, it } from "vitest"
import { PythonRunner } from "../../runtime/skillPack/PythonRunner.ts"
import { pythonExecutable } from "../../runtime/testing/pythonExecutable.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { digestFolder } from "../library/digestFolder.ts"
import { shippedTemplate, skillRoot } from "../testing/shippedTemplates.ts"
import { validateTemplateDraft } from "./validateTemplateDraft.ts"
import { validationFindings } from "./validationFindings.ts"

const runner = new PythonRunner({ pythonExecutable, skillRoot })

let draft: ReturnType<typeof temporaryFolder>

/** A draft with three good pages, and an own one. */
beforeEach(() => {
  draft = temporaryFolder({
    "analysis/content-policy.json": JSON.stringify({ blocked: ["Sales of Skerry Ltd"], blockedAssets: ["boss.png"] }),
    "images/asset-001.png": readFileSync(join(import.meta.dirname, "../../../docs/brief.png")),
  })
  mkdirSync(join(draft.path, "templates"))
  for (const name of ["design_spec.md", "01_cover.svg", "04_content.svg"]) {
    cpSync(join(shippedTemplate("layouts/side-panel"), "templates", name), join(draft.path, "templates", name))
  }
  return () => draft[Symbol.dispose]()
})

const root = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720" data-pptx-page-role="data"
  data-pptx-master="m" data-pptx-master-name="M" data-pptx-layout="l" data-pptx-layout-name="L">`
const title = `<g id="title" data-pptx-placeholder="title" data-pptx-bounds="80 40 900 60">
  <text id="words" x="80" y="80" font-size="32" data-pptx-carrier="true">Title</text></g>`

const validate = (content?: string, preview = false) => {
  if (content !== undefined) writeFileSync(join(draft.path, "templates/20_data.svg"), `${root}${title}${content}</svg>`)
  const signal = AbortSignal.timeout(60_000)
  return validateTemplateDraft({ draft: draft.path, kind: "layout", preview, signal, runner })
}

const page = () => readFileSync(join(draft.path, "templates/20_data.svg"), "utf8")

const slot = (kind: string, content: string) =>
  `<g id="slot" data-pptx-placeholder="${kind}" data-pptx-bounds="80 200 400 300">${content}</g>`
const box = '<rect id="box" x="80" y="200" width="400" height="300" data-pptx-carrier="true"/>'

describe("a template's page", { timeout: 60_000 }, () => {
  it.each([
    ["a picture's place without a picture", slot("picture", box), "1 unsupported picture replacement slot was"],
    ["a place of an unknown kind", slot("gauge", box), "1 unsupported content placeholder was"],
    [
      "a chart without values",
      '<g id="chart" data-pptx-replace-with="chart" data-pptx-bounds="0 0 9 9"><rect id="bar" width="9" height="9"/></g>',
      "1 incomplete native chart replacement was",
    ],
    [
      "groups without bounds",
      '<g id="one"><rect width="9" height="9"/></g><g id="two"><rect id="a" x="10" y="20" width="100" height="50"/><circle id="b" cx="200" cy="50" r="25"/></g>',
      "2 simple decoration groups were",
    ],
  ])("is mended where it has %s", async (_what, content, warning) => {
    const { passed, issues } = await validate(content)
    expect([passed, issues.map(({ message }) => message).join("\n")]).toEqual([true, expect.stringContaining(warning)])
    expect(page()).not.toMatch(/data-pptx-replace-with|"gauge"|"picture"/)
    if (content.includes("two")) expect(page()).toContain('data-pptx-bounds="10 20 215 55"')
  })

  it("stays as it was, and so do the others, when one fault can't be mended", async () => {
    const content = `${slot("picture", box)}<image id="gone" href="../images/asset-009.png" width="9" height="9"/>`
    writeFileSync(join(draft.path, "templates/20_data.svg"), `${root}${title}${content}</svg>`)
    const before = await digestFolder(draft.path)
    const { passed, issues } = await validate(undefined, true)
    expect(passed).toBe(false)
    expect(issues.filter(({ severity }) => severity === "error").length).toBeGreaterThan(1)
    expect(await digestFolder(draft.path)).toBe(before)
  })

  it("is shown in a deck, with its pictures", async () => {
    const picture = '<image id="logo" href="../images/asset-001.png" x="900" y="40" width="90" height="60"/>'
    expect(await validate(picture, true)).toMatchObject({ passed: true, previewCreated: true })
    expect(readdirSync(join(draft.path, "previews"))).toEqual(["template-preview.pptx"])
    expect(page()).toContain("../images/asset-001.png")
    expect(readdirSync(draft.path).filter((name) => name.startsWith("."))).toEqual([])
  })

  it("is there again after an end in the middle of its replacement", async () => {
    renameSync(join(draft.path, "templates"), join(draft.path, ".template-trial-backup"))
    mkdirSync(join(draft.path, ".template-trial-1/templates"), { recursive: true })
    expect(await validate()).toMatchObject({ passed: true })
    expect(readdirSync(draft.path).filter((name) => name.startsWith("."))).toEqual([])
  })
})

it.each([
  ["words of its deck", "templates/30_data.svg", `<text>Sales of Skerry Ltd</text>`, "business content"],
  ["a picture of one slide", "images/boss.png", "", "source-specific asset"],
  ["a program", "images/run.exe", "", "executable file"],
  ["a second kind", "templates/design_spec.deck.a.md", "---\nkind: deck\n---", "exactly one matching kind"],
])("a template with %s isn't published", async (_what, file, content, complaint) => {
  writeFileSync(join(draft.path, file), content)
  await expect(validate()).rejects.toThrow(complaint)
})

const printed = (stdout: string, fields: object = {}) =>
  validationFindings({ exitCode: 1, signal: null, stdout, stderr: "", termination: "exit", ...fields }, "It failed")

it("the findings are what the checker says, each once", () => {
  const text = `Errors (2):
[structure] a.svg: no root
[ERROR] b.svg - Failed
Warnings (1):
[placeholder] a.svg: no title
[placeholder] a.svg: no root
[OK] 3 pages checked
[placeholder] not in a section`
  expect(printed(text)).toEqual([
    { severity: "error", message: "a.svg: no root" },
    { severity: "warning", message: "a.svg: no title" },
  ])
  expect(printed("")).toEqual([{ severity: "error", message: "It failed" }])
  expect(printed("", { exitCode: 0 })).toEqual([])
  expect(printed(text, { termination: "timeout" })).toHaveLength(1)
})
