/*
 * Makes a PowerPoint deck from a project's pages and checks it before its paths are handed on.
 * Numbers, folders and the version are checked first; then the converter writes the deck into the
 * staging folder and its report into the validation folder. After that the report is moved beside
 * the deck, and both are compared with each other and with the expected page count. Both files
 * share one random name, by which they are found and, after a failure, removed.
 */
import { randomUUID } from "node:crypto"
import { renameSync } from "node:fs"
import { mkdir, readdir, readFile, rm, stat } from "node:fs/promises"
import { basename, join } from "node:path"
import { type ExportArtifactResult, exportArtifactResultSchema, exportVersionPaths } from "@vantelo/contracts/export"
import { onceReleased } from "../../files/onceReleased.ts"
import { DazUrezidAdapterError } from "../DazUrezidAdapterError.ts"
import { exists } from "../presence.ts"
import { complaintOf, hasSucceeded } from "../process/EndedProcess.ts"
import { boundedDirectory } from "./boundedDirectory.ts"
import { inspectPptx } from "./inspectPptx.ts"
import { type PostflightReport, postflightReportSchema, validateReport } from "./postflightReport.ts"
import { runnerFor, type RuntimeTask } from "./RuntimeTask.ts"

/** Holds decks and reports until they are published. */
export const STAGING = ".workflow-staging"
/**
 * One converter run gets five minutes (300 × 1000 ms); the task's signal can end it earlier.
 */
const TIMEOUT_MS = 300_000

export interface PptxExportTask extends RuntimeTask {
  /** The number of the version that is to be made. */
  readonly version: number
  readonly expectedPageCount: number
}

/**
 * Makes a deck of the project's pages and proves it. Deck and report wait under temporary names until they are published;
 * of a refused or stopped export nothing remains.
 */
export const runRuntimePptxExport = async (task: PptxExportTask): Promise<ExportArtifactResult> => {
  const { project, version, expectedPageCount } = task
  requireCount(version, "Export version is invalid")
  requireCount(expectedPageCount, "Expected export page count is invalid")
  const final = exportVersionPaths(version)
  // This throws when the folder leads out of the project, for instance through a symbolic link, so
  // the export stops before anything is converted.
  const exports = await boundedDirectory(project.projectPath, "exports")
  const validation = await boundedDirectory(project.projectPath, "validation")
  // Either file alone takes the version, so a report whose deck is gone still blocks it. Checking
  // before the converter starts spares a run of minutes.
  if (
    (await exists(join(exports, basename(final.pptxPath)))) ||
    (await exists(join(validation, basename(final.reportPath))))
  ) {
    throw new DazUrezidAdapterError("EXPORT_VERSION_EXISTS", `Export Version ${version} already exists`)
  }

  const staging = join(project.projectPath, STAGING)
  await mkdir(staging, { recursive: true })
  // Version 1 gives "export-v001-" and a UUID. Two exports of one version can therefore wait side
  // by side, and cleaning up after one never matches the files of the other.
  const name = `export-${basename(final.pptxPath, ".pptx")}-${randomUUID()}`
  try {
    // The converter names its report after the deck, which is why accept can find it in the
    // validation folder by the name alone.
    await convert(task, join(staging, `${name}.pptx`))
    // The await keeps a rejection inside this try; a bare return would let it pass by the cleanup.
    return await accept({ staging, validation, name }, expectedPageCount)
  } catch (failure) {
    // Should this fail as well, the first failure still says more.
    await Promise.allSettled([staging, validation].map((folder) => removeTraces(folder, name)))
    throw failure
  }
}

/**
 * Zero, negative numbers, fractions, NaN and integers above 2^53 − 1 are all refused.
 */
const requireCount = (value: number, message: string) => {
  if (!Number.isSafeInteger(value) || value <= 0) throw new DazUrezidAdapterError("EXPORT_FAILED", message)
}

const convert = async (task: PptxExportTask, deck: string) => {
  const options = { signal: task.signal, timeoutMs: TIMEOUT_MS }
  const run = await runnerFor(task).exportQuickPptx(task.project.projectPath, deck, options)
  if (hasSucceeded(run)) return
  throw new DazUrezidAdapterError("EXPORT_FAILED", `DAZ Urezid export failed: ${complaintOf(run)}`)
}

interface StagedExport {
  readonly staging: string
  /** Where the converter leaves its report. */
  readonly validation: string
  readonly name: string
}

/**
 * Whatever fails in here, be it a missing report, broken JSON, a mismatch or the result's schema,
 * comes out as one error code with the original failure as its cause.
 */
const accept = async ({ staging, validation, name }: StagedExport, expectedPages: number) => {
  const deck = join(staging, `${name}.pptx`)
  const reportName = `${name}.report.json`
  try {
    // The move comes first, so a missing report fails here with ENOENT before the deck is opened.
    onceReleased(() => renameSync(join(validation, reportName), join(staging, reportName)))
    const [text, { size }, archive] = await Promise.all([
      readFile(join(staging, reportName), "utf8"),
      stat(deck),
      inspectPptx(deck),
    ])
    const report = postflightReportSchema.parse(JSON.parse(text))
    // Size and slide count are taken from the deck itself, so the report cannot vouch for a file
    // that differs from it.
    validateReport(report, deck, size, archive, expectedPages)
    // The paths are relative to the project and have forward slashes on each platform, which join
    // would not give on Windows.
    return exportArtifactResultSchema.parse({
      stagedPptxPath: `${STAGING}/${name}.pptx`,
      stagedReportPath: `${STAGING}/${reportName}`,
      pageCount: archive.slideCount,
      fileSize: size,
      postflightStatus: report.status,
      sourceDigest: report.source.fingerprint.digest,
      warnings: warningsOf(report),
    })
  } catch (cause) {
    throw new DazUrezidAdapterError("EXPORT_INVALID_REPORT", "DAZ Urezid returned an invalid PPTX export", { cause })
  }
}

/**
 * A status that admits warnings with an empty list would tell the user nothing, so one general
 * sentence takes its place.
 */
const warningsOf = ({ status, quality }: PostflightReport) => {
  const warnings = quality.categories.introduced.issues.map(({ message }) => message)
  const isSilent = status === "passed-with-warnings" && warnings.length === 0
  return isSilent ? ["PPTX postflight completed with warnings; review the export report"] : warnings
}

/** A converter that was ended while it wrote leaves drafts, whose names contain that of the file to be. */
const removeTraces = async (folder: string, name: string) => {
  // The name may stand in the middle: a draft can look like ".export-v003-….report.json.1f.part",
  // which a comparison of beginnings would miss.
  const traces = (await readdir(folder)).filter((file) => file.includes(name))
  await Promise.all(traces.map((file) => rm(join(folder, file), { force: true })))
}
