import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import type { FixedProcessResult } from "../process/FixedPythonProcess.ts"
import { pythonExecutable } from "../testing/pythonExecutable.ts"
import { temporaryFolder } from "../../testing/temporaryFolder.ts"
import { COMMANDS, CONFIRM_UI_SERVER, PythonRunner, TEMPLATE_COMMANDS } from "./PythonRunner.ts"

const scripts = [...Object.values(COMMANDS), ...Object.values(TEMPLATE_COMMANDS), CONFIRM_UI_SERVER]
const repeatArguments = "import json, sys; print(json.dumps(sys.argv[1:]))"
const { signal } = new AbortController()

/** A pack whose scripts only tell how they were called, beside a project and a template draft. */
const workplace = () => {
  const folder = temporaryFolder({
    ...Object.fromEntries(scripts.map((script) => [`pack/${script}`, repeatArguments])),
    "project/svg_output/.page.SVG": "",
    "project/.workflow-staging/keep": "",
    "project/exports/keep": "",
    "draft/source/original.pptx": "",
    "draft/templates/design_spec.md": "",
  })
  const at = (...path: string[]) => join(folder.path, ...path)
  return {
    at,
    runner: new PythonRunner({ pythonExecutable, skillRoot: at("pack") }),
    [Symbol.dispose]: folder[Symbol.dispose],
  }
}

type Workplace = ReturnType<typeof workplace>
type Call = (place: Workplace) => Promise<FixedProcessResult>

const stagedName = "export-v001-0f3a-4b.pptx"

describe("each command starts its script with fixed arguments", () => {
  it.each<[string, Call, (at: Workplace["at"]) => readonly string[]]>([
    ["attributionGuard", ({ runner }) => runner.run("attributionGuard"), () => []],
    [
      "svgQualityChecker",
      ({ runner, at }) => runner.checkSvgQuality(at("project"), "ppt43"),
      (at) => [at("project"), "--quick-generate", "--stage", "final", "--json", "--format", "ppt43"],
    ],
    [
      "svgQualityChecker",
      ({ runner, at }) =>
        runner.checkSvgPage(at("project/svg_output/.page.SVG"), at("project/svg_output/.page.json"), "ppt169"),
      (at) => [
        at("project/svg_output/.page.SVG"),
        ...["--quick-generate", "--stage", "first-page", "--json-output", at("project/svg_output/.page.json")],
        ...["--format", "ppt169"],
      ],
    ],
    [
      "svgToPptx",
      ({ runner, at }) => runner.exportQuickPptx(at("project"), at("project/.workflow-staging", stagedName)),
      (at) => [at("project"), "--quick-generate", "-o", at("project/.workflow-staging", stagedName)],
    ],
    [
      "confirmUiServer",
      ({ runner, at }) => runner.startConfirmUi(at("project"), { port: 65_535 }),
      (at) => [at("project"), "--daemon", "--no-browser", "--port", "65535", "--timeout", "0"],
    ],
    [
      "confirmUiServer",
      ({ runner, at }) => runner.stopConfirmUi(at("project")),
      (at) => [at("project"), "--shutdown", "--no-browser"],
    ],
    [
      "confirmUiServer",
      ({ runner, at }) => runner.completeTemplateSelection(at("project")),
      (at) => [at("project"), "--complete-template-selection", "--no-browser"],
    ],
    [
      "pptxTemplateImport",
      ({ runner, at }) => runner.analyzeTemplateSource(at("draft"), { signal }),
      (at) => [at("draft/source/original.pptx"), "--manifest-only", "-o", at("draft/analysis/template-import")],
    ],
    [
      "pptxTemplateImport",
      ({ runner, at }) => runner.prepareTemplateSource(at("draft"), { signal }),
      (at) => [at("draft/source/original.pptx"), "-o", at("draft/analysis/template-import")],
    ],
    [
      "svgQualityChecker",
      ({ runner, at }) => runner.validateTemplateWorkspace(at("draft"), "style", "ppt169", { signal }),
      (at) => [at("draft/templates"), "--template-mode"],
    ],
    [
      "svgQualityChecker",
      ({ runner, at }) => runner.validateTemplateWorkspace(at("draft"), "deck", "ppt43", { signal }),
      (at) => [at("draft/templates"), "--template-mode", "--format", "ppt43"],
    ],
    [
      "templatePreviewPptx",
      ({ runner, at }) => runner.previewTemplateWorkspace(at("draft"), { signal }),
      (at) => [at("draft"), "--native-charts-and-tables"],
    ],
  ])("%s", async (command, call, expected) => {
    using place = workplace()
    const result = await call(place)
    expect(result).toMatchObject({ command, exitCode: 0, stderr: "" })
    expect(JSON.parse(result.stdout)).toEqual(expected(place.at))
  })
})

describe("a command refuses", () => {
  it.each<[string, Call, string]>([
    [
      "a relative project",
      ({ runner }) => runner.checkSvgQuality("project", "ppt169"),
      "Project path must be absolute",
    ],
    [
      "a project that is a file",
      ({ runner, at }) => runner.stopConfirmUi(at("pack", CONFIRM_UI_SERVER)),
      "Project path must be a directory",
    ],
    [
      "an unknown canvas",
      ({ runner, at }) => runner.checkSvgQuality(at("project"), "a4"),
      "Unsupported canvas format: a4",
    ],
    [
      "a missing page",
      ({ runner, at }) => runner.checkSvgPage(at("project/none.svg"), at("project/none.json"), "ppt169"),
      "SVG page preflight candidate must be an existing SVG file",
    ],
    [
      "a report in another folder",
      ({ runner, at }) => runner.checkSvgPage(at("project/svg_output/.page.SVG"), at("project/page.json"), "ppt169"),
      "SVG page preflight report must stay beside its candidate",
    ],
    [
      "a report that is no JSON file",
      ({ runner, at }) =>
        runner.checkSvgPage(at("project/svg_output/.page.SVG"), at("project/svg_output/page.txt"), "ppt169"),
      "SVG page preflight report must stay beside its candidate",
    ],
    [
      "a relative export",
      ({ runner, at }) => runner.exportQuickPptx(at("project"), stagedName),
      "Export staging path must be absolute",
    ],
    [
      "an export to its final folder",
      ({ runner, at }) => runner.exportQuickPptx(at("project"), at("project/exports", stagedName)),
      "Export output must be a bounded staging file",
    ],
    [
      "an export with a short version",
      ({ runner, at }) => runner.exportQuickPptx(at("project"), at("project/.workflow-staging/export-v01-0f.pptx")),
      "Export output must be a bounded staging file",
    ],
    [
      "a port that doesn't exist",
      ({ runner, at }) => runner.startConfirmUi(at("project"), { port: 65_536 }),
      "port must be at most 65535",
    ],
    [
      "a negative idle time",
      ({ runner, at }) => runner.startConfirmUi(at("project"), { port: 1, idleTimeoutSeconds: -1 }),
      "idleTimeoutSeconds",
    ],
    [
      "a template without a canvas",
      ({ runner, at }) => runner.validateTemplateWorkspace(at("draft"), "layout", undefined, { signal }),
      "A supported canvas format is required",
    ],
    [
      "a draft inside the pack",
      ({ runner, at }) => runner.previewTemplateWorkspace(at("pack/scripts"), { signal }),
      "Template draft cannot overlap the DAZ Urezid runtime root",
    ],
    [
      "a draft around the pack",
      ({ runner, at }) => runner.analyzeTemplateSource(at(), { signal }),
      "Template draft cannot overlap the DAZ Urezid runtime root",
    ],
    [
      "template work that nobody can cancel",
      ({ runner }) => runner.prepareTemplateSource("draft", {} as { signal: AbortSignal }),
      "cancellation signal",
    ],
  ])("%s", async (_what, call, message) => {
    using place = workplace()
    await expect(call(place)).rejects.toThrow(message)
  })

  it("folders and sources that are links", async () => {
    using place = workplace()
    const { runner, at } = place
    using linked = temporaryFolder({ "source/keep": "" })
    symlinkSync(at("draft/templates"), join(linked.path, "templates"))
    symlinkSync(at("draft/source/original.pptx"), join(linked.path, "source/original.pptx"))
    await expect(runner.previewTemplateWorkspace(linked.path, { signal })).rejects.toThrow(
      "Template directory must be a real directory",
    )
    await expect(runner.analyzeTemplateSource(linked.path, { signal })).rejects.toThrow("real PPTX file")
  })
})
