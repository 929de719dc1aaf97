/*
 * Writes a page under a temporary name into the project's svg_output, has the checker judge it
 * there, and turns the report into issues and a verdict. The outer function owns the paths, the
 * translation of failures and the cleanup; check does the work in between. A template check, if
 * the task brings one, adds its issues to the checker's.
 */
import { randomUUID } from "node:crypto"
import { readFile, realpath, rm, writeFile } from "node:fs/promises"
import { join } from "node:path"
import type { QualityCheckIssue } from "@vantelo/contracts/quality"
import { isInside } from "../../files/paths.ts"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"
import { pagePreflightReportSchema, validatePreflightReport } from "./pagePreflightReport.ts"
import type { ReportIssue } from "./reportSchemas.ts"
import { runnerFor, type RuntimeTask } from "./RuntimeTask.ts"
import { issuesOf, requireVerdict } from "./verdict.ts"

/** How far a page keeps to the template that its project has. */
export type TemplateFidelityCheck = (projectPath: string, svg: string) => Promise<readonly QualityCheckIssue[]>

export interface PagePreflightTask extends RuntimeTask {
  readonly svg: string
  readonly canvasFormat: string
  readonly checkTemplateFidelity?: TemplateFidelityCheck | undefined
}

/** A text that nobody can make out. */
export type UnreadableText = Pick<ReportIssue, "message" | "scope"> & Required<Pick<ReportIssue, "unreadable">>

/**
 * A page can have issues and still pass, since only errors stand in its way.
 */
export interface PagePreflight {
  readonly passed: boolean
  readonly issues: readonly QualityCheckIssue[]
  readonly unreadable: readonly UnreadableText[]
}

/** So begin the names of the page and its report while they are in the project. */
export const PREFLIGHT = ".page-preflight-"

/** Checks a page before it is accepted. Nothing of the check stays in the project. */
export const runRuntimePagePreflight = async (task: PagePreflightTask): Promise<PagePreflight> => {
  // Links are resolved on both sides before they are compared, so an svg_output that links to a
  // folder elsewhere is noticed. Either call rejects if its folder doesn't exist.
  const project = await realpath(task.project.projectPath)
  const folder = await realpath(join(project, "svg_output"))
  if (!isInside(project, folder)) {
    throw new DazUrezidAdapterError("QUALITY_CHECK_FAILED", "Page preflight directory escapes the project")
  }
  // The random part keeps checks that run at the same time from using or removing each other's
  // files.
  const name = join(folder, `${PREFLIGHT}${randomUUID()}`)
  const files = { candidate: `${name}.svg`, report: `${name}.json` }
  try {
    return await check({ ...task, project: { ...task.project, projectPath: project } }, files)
  } catch (failure) {
    // These already say what happened. Whatever else fails, such as broken JSON, a wrong shape or
    // a broken rule, is reported as an invalid report with its cause.
    if (failure instanceof DazUrezidAdapterError || isCancellation(failure)) throw failure
    const message = "DAZ Urezid returned an invalid page preflight report"
    throw new DazUrezidAdapterError("QUALITY_CHECK_INVALID_REPORT", message, { cause: failure })
  } finally {
    // With force, a file that was never written is no failure, as when the checker ends without a
    // report.
    await Promise.all(Object.values(files).map((path) => rm(path, { force: true })))
  }
}

const check = async (
  task: PagePreflightTask,
  { candidate, report: reportPath }: { readonly candidate: string; readonly report: string },
): Promise<PagePreflight> => {
  const { svg, canvasFormat, signal, project } = task
  // The flag wx makes writing fail if the file exists, so nothing is overwritten.
  await writeFile(candidate, svg, { flag: "wx" })
  const run = await runnerFor(task).checkSvgPage(candidate, reportPath, canvasFormat, { signal })
  // Comes before the exit code is judged, because a cancelled run says nothing about the page.
  if (run.termination === "cancelled") throw new DOMException("The page preflight was cancelled", "AbortError")
  // Has to come before reading, as a checker that broke down may have left no report.
  const exitCode = requireVerdict(run, "page preflight")
  const report = pagePreflightReportSchema.parse(JSON.parse(await readFile(reportPath, "utf8")))
  validatePreflightReport(report, candidate, exitCode)
  const issues = [...issuesOf(report), ...((await task.checkTemplateFidelity?.(project.projectPath, svg)) ?? [])]
  // Taken from the introduced issues alone. An issue without a reason in unreadable is left out
  // here but stays among the issues.
  const unreadable = report.categories.introduced.issues.flatMap(({ message, scope, unreadable }) =>
    unreadable ? [{ message, scope, unreadable }] : [],
  )
  // Both halves are needed: the exit code speaks for the checker, while errors of the template
  // check show only in the issues.
  return { passed: exitCode === 0 && issues.every(({ severity }) => severity !== "error"), issues, unreadable }
}

const isCancellation = (failure: unknown) => failure instanceof Error && failure.name === "AbortError"
