/*
 * Runs the export with small Python converters and looks at both its outcome and the files it
 * leaves. A test puts a converter script into a temporary project, starts the export on it and
 * compares the result or the error. The unchanged script builds a two-page deck with a matching
 * report, and a test injects a line or two of Python to alter single facts before these are
 * written. File names containing "export-" serve as the sign that something was left behind.
 */
import { existsSync, readdirSync, rmSync, statSync, symlinkSync, utimesSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { holdLifeline, lifelines } from "../testing/lifelines.ts"
import { projectWithPack } from "../testing/projectWithPack.ts"
import type { Files } from "../../testing/temporaryFolder.ts"
import { removeAbandonedFiles } from "./removeAbandonedFiles.ts"
import { type PptxExportTask, runRuntimePptxExport } from "./runRuntimePptxExport.ts"

/**
 * These 64 hexadecimal digits go into both fingerprints of the report, so the two agree unless a
 * test changes one.
 */
const digest = "5c".repeat(32)

/** A converter of two pages. The Python text may change the report and the names in the deck before they are written. */
const converter = (change = "") => `
import json, os, sys, zipfile
project, output = sys.argv[1], sys.argv[4]
names = ["[Content_Types].xml", "ppt/presentation.xml", "ppt/slides/slide1.xml", "ppt/slides/slide2.xml", "ppt/slides/_rels/slide1.xml.rels"]
pages = {"digest": "${digest}", "file_count": 2}
warnings = {"count": 0, "issues": []}
report = {
    "status": "passed", "output": {"path": output}, "package": {"slides": 2},
    "source": {"svg_slide_count": 2, "fingerprint": pages},
    "quality": {"source_fingerprint": dict(pages), "categories": {"introduced": warnings}},
}
report_file = f"{project}/validation/{os.path.basename(output)[:-5]}.report.json"
${change}
with zipfile.ZipFile(output, "w", zipfile.ZIP_DEFLATED) as deck:
    for name in names: deck.writestr(name, "<xml/>" * 100)
report["output"].setdefault("bytes", os.path.getsize(output))
if report_file:
    with open(report_file, "w") as file: json.dump(report, file)
`

/**
 * The spread has to carry the project's disposal method along, because the tests bind the result
 * with using, which throws for an object without one.
 */
const projectWith = (script: string, files?: Files) => {
  const project = projectWithPack({ "svg_to_pptx.py": script }, files)
  return {
    ...project,
    // The defaults match what the unchanged converter makes. The task is spread last, so a test
    // overrides just the field it is about.
    run: (task: Partial<PptxExportTask> = {}) =>
      runRuntimePptxExport({ ...project.task, version: 1, expectedPageCount: 2, ...task }),
    /** Everything that an export could leave behind. */
    traces: () => readdirSync(project.path, { recursive: true }).filter((name) => String(name).includes("export-")),
  }
}

describe("an export", () => {
  // The number is padded to three digits but never cut: 1 becomes v001, while 1000 keeps its four
  // digits.
  it.each([
    [1, "v001"],
    [1000, "v1000"],
  ])("of version %i waits as %s with its report until it is published", async (version, name) => {
    using project = projectWith(converter())
    // The staged paths contain a random UUID, so they are taken out and matched by pattern; the
    // rest can then be compared exactly.
    const { stagedPptxPath, stagedReportPath, ...artifact } = await project.run({ version })
    expect(stagedPptxPath).toMatch(new RegExp(`^.workflow-staging/export-${name}-[0-9a-f-]{36}.pptx$`))
    // Sorting puts .pptx before .report.json. As traces searches the whole project, this also
    // shows that no copy of the report stayed in the validation folder.
    expect(project.traces().toSorted()).toEqual([stagedPptxPath, stagedReportPath])
    expect(artifact).toEqual({
      pageCount: 2,
      fileSize: statSync(join(project.path, stagedPptxPath)).size,
      postflightStatus: "passed",
      sourceDigest: digest,
      warnings: [],
    })
  })

  // In the second row the change is empty, so the status admits warnings while the list has none,
  // and the export has to supply a sentence of its own.
  it.each([
    ["those of its report", `warnings.update(count=1, issues=[{"message": "tiny text"}])`, ["tiny text"]],
    ["one at least", "", ["PPTX postflight completed with warnings; review the export report"]],
  ])("with warnings tells %s", async (_which, change, warnings) => {
    // The change follows on the same Python line; when it is empty, the semicolon left at the end
    // is still valid Python.
    using project = projectWith(converter(`report["status"] = "passed-with-warnings"; ${change}`))
    expect(await project.run()).toMatchObject({ postflightStatus: "passed-with-warnings", warnings })
  })

  // The third column is part of the cause's message. Counting from zero, names.pop(3) drops
  // slide2.xml and names.pop(1) drops presentation.xml. The size of 7 survives because the script
  // sets the true size only by setdefault, and the changed digest touches one fingerprint only
  // because the quality part holds a copy of the pages.
  it.each([
    ["there is no report", `report_file = None`, "ENOENT"],
    ["the report is about another deck", `report["output"]["path"] = project`, "postflight output path mismatch"],
    ["the report has another size", `report["output"]["bytes"] = 7`, "postflight file size mismatch"],
    ["a page was left out", `report["source"]["svg_slide_count"] = 1`, "postflight source page count mismatch"],
    ["the deck lacks a slide, whatever the report says", `names.pop(3)`, "PPTX Slide count mismatch"],
    ["the deck is no presentation", `names.pop(1)`, "PPTX required OOXML parts are missing"],
    [
      "the pages changed while they were converted",
      `report["quality"]["source_fingerprint"]["digest"] = "${"0".repeat(64)}"`,
      "postflight quality fingerprint mismatch",
    ],
    ["warnings are missing", `warnings["count"] = 1`, "postflight warning count mismatch"],
    [
      "it passed in spite of warnings",
      `warnings.update(count=1, issues=[{"message": "tiny text"}])`,
      "Passing exports cannot contain warnings",
    ],
  ])("is refused without a trace when %s", async (_what, change, cause) => {
    using project = projectWith(converter(change))
    // The outer code and message are the same in each row, so only the cause proves that the
    // intended rule refused the deck.
    await expect(project.run()).rejects.toMatchObject({
      name: "DazUrezidAdapterError",
      code: "EXPORT_INVALID_REPORT",
      message: "DAZ Urezid returned an invalid PPTX export",
      cause: { message: expect.stringContaining(cause) },
    })
    // The deck was written before the refusal, so an empty list means that it was removed and not
    // that it never existed.
    expect(project.traces()).toEqual([])
  })

  it("says why the converter failed", async () => {
    // The exit comes after a complete deck and report, so good files don't make up for a failed
    // process. Given a string, sys.exit prints it to stderr and ends with status 1.
    using project = projectWith(`${converter()}\nsys.exit("02_content.svg: not well-formed")`)
    await expect(project.run()).rejects.toMatchObject({
      code: "EXPORT_FAILED",
      message: "DAZ Urezid export failed: 02_content.svg: not well-formed",
    })
    expect(project.traces()).toEqual([])
  })

  it("leaves neither process nor drafts behind when it is cancelled while it writes", async () => {
    using reports = await lifelines()
    const writing = `
open(os.path.dirname(output) + "/." + os.path.basename(output) + ".1f.part", "w").write("half a deck")
${holdLifeline(`"${reports.port}"`)}
import time; time.sleep(600)`
    // The change runs before the deck is written, so the script sleeps with nothing but its
    // half-written draft on disk.
    using project = projectWith(converter(writing))
    const cancellation = new AbortController()
    // This is not awaited yet, because the cancellation has to arrive while the converter is
    // running.
    const run = project.run({ signal: cancellation.signal })
    // The script writes its draft before the lifeline statement, so the draft is there when this
    // wait is over. Cancelling sooner could leave nothing to clean up and prove nothing.
    const converting = await reports.next()
    expect(project.traces()).toHaveLength(1)
    cancellation.abort()
    await expect(run).rejects.toMatchObject({
      code: "EXPORT_FAILED",
      message: "DAZ Urezid export failed: cancelled",
    })
    // The rejection alone tells only of the promise; this wait covers the process that would
    // otherwise sleep for ten minutes.
    await converting.ended
    expect(project.traces()).toEqual([])
  })

  it("that ended with its process is cleared away, and neither versions nor new exports are", async () => {
    const draft = "validation/.export-v003-3f0b1c52-0a51-4b61-9d0f-0f1f6a1f7c11.report.json.1f.part"
    const page = "svg_output/.page-preflight-3f0b1c52-0a51-4b61-9d0f-0f1f6a1f7c11.svg"
    // These must survive although they get the same old date as the abandoned files. The last one
    // lies in a folder whose own name begins like a staged export.
    const versions = ["exports/v001.pptx", "validation/v001.report.json", ".workflow-staging/export-orphans/v002.pptx"]
    const files = Object.fromEntries([draft, page, ...versions].map((name) => [name, ""]))
    using project = projectWith(converter(), files)
    const { stagedPptxPath, stagedReportPath } = await project.run({ version: 3 })
    // The times are seconds since 1970, so 1 makes these files far older than the running process.
    for (const name of [draft, page, stagedPptxPath, ...versions]) utimesSync(join(project.path, name), 1, 1)
    // One export thus gives both cases: its deck, dated 1970, is to go, and its report, dated a
    // minute ahead, is to stay.
    utimesSync(join(project.path, stagedReportPath), new Date(), new Date(Date.now() + 60_000))
    await removeAbandonedFiles(project.path)
    const left = [draft, page, stagedPptxPath, stagedReportPath, ...versions].filter((name) =>
      existsSync(join(project.path, name)),
    )
    expect(left).toEqual([stagedReportPath, ...versions])
  })

  // Either file alone is enough to take the version, even an empty one.
  it.each(["exports/v007.pptx", "validation/v007.report.json"])("never replaces a version: %s", async (file) => {
    using project = projectWith(converter(), { [file]: "" })
    await expect(project.run({ version: 7 })).rejects.toMatchObject({
      code: "EXPORT_VERSION_EXISTS",
      message: "Export Version 7 already exists",
    })
  })

  it("needs a real version, a page and folders inside the project", async () => {
    using project = projectWith(converter())
    // Zero fails because counts begin at 1, and 1.5 below fails because it is no whole number.
    await expect(project.run({ version: 0 })).rejects.toThrow("Export version is invalid")
    await expect(project.run({ expectedPageCount: 1.5 })).rejects.toThrow("Expected export page count is invalid")
    rmSync(join(project.path, "exports"), { recursive: true })
    // The folder exists again, but as a link to somewhere else, which the joined path alone would
    // not reveal.
    symlinkSync(project.task.runtime.skillRoot, join(project.path, "exports"))
    await expect(project.run()).rejects.toThrow("exports escapes the project root")
  })
})
