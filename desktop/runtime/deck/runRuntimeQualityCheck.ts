/*
 * Has the SVG checker examine a project and turns its exit code and report into one result. The
 * roster is checked and sorted first, then the old report is deleted, the checker runs, and its
 * report is parsed, held against the exit code and compared with the roster. The report file is
 * both the way the answer arrives and something the project keeps, so each path through the code
 * must decide whether it stays.
 */
import { readFile, rm } from "node:fs/promises"
import { join } from "node:path"
import {
  countOf,
  QUALITY_REPORT_RELATIVE_PATH,
  type QualityCheckIssue,
  type QualityCheckResult,
  qualityCheckResultSchema,
} from "@vantelo/contracts/quality"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"
import { type QualityReport, qualityReportSchema, validateReportContract } from "./qualityReport.ts"
import { runnerFor, type RuntimeTask } from "./RuntimeTask.ts"
import { issuesOf, requireVerdict } from "./verdict.ts"

export interface QualityCheckTask extends RuntimeTask {
  readonly canvasFormat: string
  /** The names of the pages that the project should have, in any order. */
  readonly expectedFiles: readonly string[]
}

/** The final check of all pages. Its report stays in the project only if it is sound and covers the expected pages. */
export const runRuntimeQualityCheck = async (task: QualityCheckTask): Promise<QualityCheckResult> => {
  const { projectPath } = task.project
  // This comes before the first deletion, so a bad roster leaves an earlier report untouched.
  const expectedFiles = validateExpectedFiles(task.expectedFiles)
  const reportFile = join(projectPath, QUALITY_REPORT_RELATIVE_PATH)
  const discardReport = () => rm(reportFile, { force: true })
  // A checker can end without writing anything; an old file would then be read as the answer of
  // this run.
  await discardReport()
  try {
    const run = await runnerFor(task).checkSvgQuality(projectPath, task.canvasFormat, { signal: task.signal })
    // Exit code 1 passes here, because it means that the report lists errors. Other codes, and a
    // run that was cancelled, throw.
    const exitCode = requireVerdict(run, "quality checker")
    const result = judge(await readReport(reportFile, projectPath, exitCode), exitCode, expectedFiles)
    // The path is missing exactly when the pages don't match the roster. A report of errors on the
    // right pages has one and stays.
    if (!result.reportPath) await discardReport()
    return result
  } catch (failure) {
    await discardReport()
    throw failure
  }
}

/** The roster in order, if it is one. */
export const validateExpectedFiles = (names: readonly string[]): readonly string[] => {
  // "01_cover.svg" fits, while "1_Cover.svg" fails for its capital and "svg_output/01_cover.svg"
  // for its folder.
  const isRoster =
    names.length > 0 && new Set(names).size === names.length && names.every((name) => /^\d+_[a-z]+\.svg$/.test(name))
  if (!isRoster) throw new DazUrezidAdapterError("QUALITY_CHECK_FAILED", "Expected SVG page roster is invalid")
  // The caller's array keeps its order; coversRoster compares by position and relies on this one.
  return names.toSorted()
}

const readReport = async (file: string, projectPath: string, exitCode: number): Promise<QualityReport> => {
  try {
    const report = qualityReportSchema.parse(JSON.parse(await readFile(file, "utf8")))
    // The schema has to come first, since these rules compare fields whose types it has
    // established.
    validateReportContract(report, projectPath, exitCode)
    return report
  } catch (cause) {
    const message = "DAZ Urezid returned an invalid quality report"
    throw new DazUrezidAdapterError("QUALITY_CHECK_INVALID_REPORT", message, { cause })
  }
}

const wrongRoster: QualityCheckIssue = {
  severity: "error",
  message: "Generated SVG roster does not match the expected project pages",
}

/**
 * Exit code 0 is not enough to pass. A clean report on one of two expected pages gives one checked
 * page, one error for the roster and neither path nor digest.
 */
const judge = (report: QualityReport, exitCode: number, expectedFiles: readonly string[]): QualityCheckResult => {
  const { source_fingerprint: pages } = report
  const isComplete = coversRoster(report, expectedFiles)
  const issues = [...issuesOf(report), ...(isComplete ? [] : [wrongRoster])]
  return qualityCheckResultSchema.parse({
    passed: exitCode === 0 && isComplete,
    stage: "final",
    checkedPages: pages.file_count,
    errorCount: countOf(issues, "error"),
    warningCount: countOf(issues, "warning"),
    ...(isComplete && { reportPath: QUALITY_REPORT_RELATIVE_PATH, sourceDigest: pages.digest }),
    issues,
  })
}

/**
 * The three counts must equal the roster's length before names are compared, so no surplus page
 * goes unnoticed. A page listed twice in place of another has the right count but fails by
 * position.
 */
const coversRoster = ({ summary, source_fingerprint: pages }: QualityReport, expectedFiles: readonly string[]) => {
  const names = pages.files.map(({ file }) => file).toSorted()
  return (
    [pages.file_count, summary.total, names.length].every((count) => count === expectedFiles.length) &&
    names.every((name, index) => name === expectedFiles[index])
  )
}
