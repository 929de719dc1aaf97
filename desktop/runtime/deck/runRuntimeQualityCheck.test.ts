/*
 * Tests the final quality check with a small Python checker that writes a prepared report and ends
 * with a chosen exit code. The helper check puts that script and an older, clean report into a
 * temporary project, runs the check and returns its outcome together with whether a report file is
 * left. The tests vary report, exit code and roster and mostly compare both parts, because the
 * file may stay only under certain conditions.
 */
import { existsSync } from "node:fs"
import { join } from "node:path"
import { describe, expect, it } from "vitest"
import { projectWithPack } from "../testing/projectWithPack.ts"
import { runRuntimeQualityCheck } from "./runRuntimeQualityCheck.ts"

/**
 * The order is the reverse of that in the clean report, so a pass also shows that order doesn't
 * matter.
 */
const roster = ["02_content.svg", "01_cover.svg"]
const digest = "d1".repeat(32)
/**
 * The count follows from the list, so the rows about miscounts have to write their objects by
 * hand.
 */
const issueList = (...issues: readonly object[]) => ({ count: issues.length, issues })

/**
 * Total, file count and list all come from the same names: two names give 2, 2 and two entries.
 */
const pages = (...files: readonly string[]) => ({
  summary: { total: files.length, errors: 0 },
  source_fingerprint: { file_count: files.length, files: files.map((file) => ({ file })), digest },
})
const clean = {
  ...pages("01_cover.svg", "02_content.svg"),
  categories: { blocking: issueList(), introduced: issueList() },
}
/**
 * The folder in front of the name is there to be cut off; the issue is expected under
 * 01_cover.svg.
 */
const blurred = { message: "logo is blurred", file: "svg_output/01_cover.svg", scope: "image" }
/**
 * One error in the summary and one blocking issue agree with each other, so this report is sound
 * only with exit code 1.
 */
const faulty = {
  ...clean,
  summary: { total: 2, errors: 1 },
  categories: { blocking: issueList(blurred), introduced: issueList() },
}

/** A checker that leaves this report about the project, says what bothers it and ends. */
const checker = (report: object | undefined, exitCode: number, complaint = "") => `
import json, sys
report = json.loads(${JSON.stringify(JSON.stringify(report ?? null))})
if report:
    with open(sys.argv[1] + "/validation/svg_quality_report.json", "w") as file:
        json.dump({"target": sys.argv[1], **report}, file)
print(${JSON.stringify(complaint)}, file=sys.stderr)
sys.exit(${exitCode})
`

const check = async (script: string, expectedFiles: readonly string[] = roster, signal?: AbortSignal) => {
  // This older report is sound, so a check that failed to remove it could take it for the answer
  // of a checker that wrote nothing.
  const earlier = { "validation/svg_quality_report.json": JSON.stringify(clean) }
  using project = projectWithPack({ "svg_quality_checker.py": script }, earlier)
  // Success and refusal both become plain values, so the project can still be inspected after a
  // refusal.
  const [outcome] = await Promise.allSettled([
    runRuntimeQualityCheck({ ...project.task, canvasFormat: "ppt169", expectedFiles, signal }),
  ])
  // The file is looked for while the return value is built, before using disposes of the project.
  return { ...outcome, reportStays: existsSync(join(project.path, "validation/svg_quality_report.json")) }
}

describe("the final quality check", () => {
  it("passes a clean deck and keeps its report", async () => {
    expect(await check(checker(clean, 0))).toEqual({
      status: "fulfilled",
      value: {
        passed: true,
        stage: "final",
        checkedPages: 2,
        errorCount: 0,
        warningCount: 0,
        reportPath: "validation/svg_quality_report.json",
        sourceDigest: digest,
        issues: [],
      },
      reportStays: true,
    })
  })

  it("names errors, warnings and advice by their pages", async () => {
    // The first entry has a Windows path, which must be cut at backslashes too. The second names a
    // file that is no page, so its name is dropped. The third is advice and becomes "info", which
    // is why three entries give a warning count of 2.
    const introduced = issueList(
      { message: "thin", file: "C:\\deck\\svg_output\\02_content.svg", scope: "contrast" },
      { message: "wordy", file: "design_spec.md" },
      { message: "Converter recommendation: avoid masks", file: "01_cover.svg", scope: "mask" },
    )
    const report = { ...faulty, categories: { ...faulty.categories, introduced } }
    // The check fails, yet the report stays: it covers the expected pages, and it is what explains
    // the error.
    expect(await check(checker(report, 1))).toMatchObject({
      value: {
        passed: false,
        errorCount: 1,
        warningCount: 2,
        sourceDigest: digest,
        issues: [
          { severity: "error", file: "01_cover.svg", scope: "image", message: "logo is blurred" },
          { severity: "warning", file: "02_content.svg", scope: "contrast", message: "thin" },
          { severity: "warning", message: "wordy" },
          {
            severity: "info",
            file: "01_cover.svg",
            scope: "converter-canonical-form",
            message: "Converter recommendation: avoid masks",
          },
        ],
      },
      reportStays: true,
    })
  })

  // The rows differ from the roster in number, in one name and in the form of a name; the last
  // shows that folders are not cut off here, unlike in issues.
  it.each([
    ["too few", pages("01_cover.svg")],
    ["others", pages("01_cover.svg", "03_content.svg")],
    ["names with a folder", pages("01_cover.svg", "svg_output/02_content.svg")],
  ])("fails when the checked pages are not the expected ones: %s", async (_which, found) => {
    // Summary and fingerprint are replaced together, so the report agrees with itself and exit
    // code 0, and only the roster can fail it.
    const { value, reportStays } = (await check(checker({ ...clean, ...found }, 0))) as {
      value?: object
      reportStays: boolean
    }
    // The whole object is compared, so a report path or a digest in the result would fail the
    // test.
    expect(value).toEqual({
      passed: false,
      stage: "final",
      checkedPages: found.source_fingerprint.file_count,
      errorCount: 1,
      warningCount: 0,
      issues: [{ severity: "error", message: "Generated SVG roster does not match the expected project pages" }],
    })
    expect(reportStays).toBe(false)
  })

  // With undefined the checker writes no file, and ENOENT proves that the older report was gone.
  // The target "/elsewhere" wins over the true one because the checker spreads the report after
  // it. The row that hides errors has one blocking issue but a summary of zero and exit code 0, so
  // only the last rule can catch it.
  it.each([
    ["is missing, whatever an earlier check has left", undefined, 0, "ENOENT"],
    ["is about another project", { ...clean, target: "/elsewhere" }, 0, "report target does not match project"],
    [
      "miscounts errors",
      { ...faulty, categories: { ...faulty.categories, blocking: { count: 2, issues: [blurred] } } },
      1,
      "blocking count mismatch",
    ],
    [
      "miscounts warnings",
      { ...clean, categories: { ...clean.categories, introduced: { count: 1, issues: [] } } },
      0,
      "warning count mismatch",
    ],
    [
      "miscounts pages",
      { ...clean, source_fingerprint: { ...clean.source_fingerprint, file_count: 3 } },
      0,
      "file count mismatch",
    ],
    ["finds no errors where the checker did", clean, 1, "exit code does not match report summary"],
    ["hides errors", { ...faulty, summary: clean.summary }, 0, "blocking issues cannot silently pass"],
    ["has another form", { ...clean, summary: { total: "two", errors: 0 } }, 0, "expected number"],
  ])("refuses a report that %s", async (_how, report, exitCode, cause) => {
    expect(await check(checker(report, exitCode))).toMatchObject({
      reason: {
        name: "DazUrezidAdapterError",
        code: "QUALITY_CHECK_INVALID_REPORT",
        message: "DAZ Urezid returned an invalid quality report",
        cause: { message: expect.stringContaining(cause) },
      },
      reportStays: false,
    })
  })

  it("tells why the checker gave no answer, and keeps nothing that it wrote", async () => {
    const failure = (reason: string) => ({
      reason: { code: "QUALITY_CHECK_FAILED", message: `DAZ Urezid quality checker failed: ${reason}` },
      reportStays: false,
    })
    // Exit code 2 is no verdict, so even the clean report written before it is thrown away. The
    // complaint loses its line break.
    expect(await check(checker(clean, 2, "no such canvas\n"))).toMatchObject(failure("no such canvas"))
    // The signal is aborted before the start. The older report is gone all the same, since it is
    // removed before the checker is run.
    expect(await check(checker(clean, 0), roster, AbortSignal.abort())).toMatchObject(failure("cancelled"))
  })

  it("reports errors only with their list", async () => {
    // Summary and exit code both speak of an error, so the report's own rules are met, but the
    // blocking list is empty. The result's schema then refuses a failure without an error, and its
    // message arrives unwrapped.
    const { reason, reportStays } = (await check(checker({ ...clean, summary: faulty.summary }, 1))) as {
      reason?: Error
      reportStays: boolean
    }
    expect(reason?.message).toContain("Failed quality results require an error")
    expect(reportStays).toBe(false)
  })

  // The rows are an empty roster, a duplicate, a name with a folder and a name with a capital
  // letter.
  it.each([[[]], [["01_cover.svg", "01_cover.svg"]], [["svg_output/01_cover.svg"]], [["1_Cover.svg"]]])(
    "doesn't start for a roster that is none: %j",
    async (names) => {
      // An empty script suffices because it is never run. The older report stays, as the roster is
      // examined before anything is removed.
      expect(await check("", names)).toMatchObject({
        reason: { code: "QUALITY_CHECK_FAILED", message: "Expected SVG page roster is invalid" },
        reportStays: true,
      })
    },
  )
})
