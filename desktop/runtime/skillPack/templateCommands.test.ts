import { cpSync, readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, it } from "vitest"
import { temporaryStorage } from "../../storage/testing/temporaryStorage.ts"
import { temporaryFolder, writeFiles } from "../../testing/temporaryFolder.ts"
import { DazUrezidRuntimeAdapter } from "../DazUrezidRuntimeAdapter.ts"
import { FixedDocumentSourceParser } from "../documents/FixedDocumentSourceParser.ts"
import { pythonExecutable } from "../testing/pythonExecutable.ts"
import { realSkillPack } from "../testing/realSkillPack.ts"
import { PythonRunner } from "./PythonRunner.ts"

const page = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1280 720" data-pptx-page-role="cover">
  <rect id="background" x="0" y="0" width="1280" height="720" fill="#0B3C49"/>
  <g id="title" data-pptx-placeholder="title" data-pptx-bounds="80 60 1120 80">
    <text id="words" x="80" y="110" font-family="Arial" font-size="40" fill="#FFFFFF">The harbour opens in March</text>
  </g>
</svg>`

it("the pack reads a deck as a sample and as a document, and checks and shows the template made of it", async () => {
  using pack = await realSkillPack()
  using storage = temporaryStorage()
  const adapter = new DazUrezidRuntimeAdapter(pack.resolver, { pythonExecutable })
  const project = await storage.addProject()
  writeFiles(project.projectPath, { "svg_output/01_cover.svg": page })
  const { stagedPptxPath } = await adapter.exportPptx(project, { version: 1, expectedPageCount: 1 })
  const deck = readFileSync(join(project.projectPath, stagedPptxPath))

  const { skillRoot } = await adapter.resolveRuntime(project)
  const runner = new PythonRunner({ pythonExecutable, skillRoot })
  using draft = temporaryFolder({ "source/original.pptx": deck, "exports/.keep": "" })
  const options = { signal: new AbortController().signal }
  const done = { exitCode: 0, stderr: "" }
  expect(await runner.analyzeTemplateSource(draft.path, options)).toMatchObject(done)
  expect(await runner.prepareTemplateSource(draft.path, options)).toMatchObject(done)
  const imported = join(draft.path, "analysis/template-import")
  const manifest = JSON.parse(readFileSync(join(imported, "manifest.json"), "utf8"))
  expect(manifest).toMatchObject({
    slides: [{ index: 1, pageType: "cover", textItems: ["The harbour opens in March"] }],
  })
  const pictures = readdirSync(join(imported, "svg")).map((name) => readFileSync(join(imported, "svg", name), "utf8"))
  expect(pictures.join("")).toContain("#0B3C49")

  cpSync(join(skillRoot, "templates/layouts/side-panel/templates"), join(draft.path, "templates"), { recursive: true })
  expect(await runner.validateTemplateWorkspace(draft.path, "layout", "ppt169", options)).toMatchObject(done)
  expect(await runner.previewTemplateWorkspace(draft.path, options)).toMatchObject(done)
  expect(readdirSync(join(draft.path, "exports"))).toContain("template-preview.pptx")

  writeFiles(project.projectPath, { "sources/originals/old.pptx": deck })
  const parser = new FixedDocumentSourceParser({ pythonExecutable, skillRoot })
  const source = { projectPath: project.projectPath, sourceId: "0b6f2c1e", sourcePath: "sources/originals/old.pptx" }
  expect(await parser.parse({ ...source, kind: "PPTX" })).toMatchObject({ summary: "The harbour opens in March" })
})
