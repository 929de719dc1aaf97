/*
 * Edits a deck by way of a workspace, in which its slides lie as SVG pages. Analysis and plan
 * check open the workspace and read its library. An application also writes the plan into the
 * pages, has them checked and exported, copies the result into the project's exports, and records
 * what it did. Validation starts from that record, and from the report that the export left in the
 * workspace, so it needs an application before it. Failures put things back: a delivered file is
 * deleted and the workspace is made anew.
 */
import { constants } from "node:fs"
import { copyFile, lstat, open, readFile, rm } from "node:fs/promises"
import { join } from "node:path"
import { nativeEditPagePlanSchema } from "@vantelo/contracts/nativeEdit"
import type {
  NativeFillArtifact,
  NativeFillCheck,
  NativeFillPlan,
  NativeFillSlideLibrary,
  NativeFillValidation,
} from "@vantelo/contracts/nativeFill"
import type { DazUrezidProjectRef } from "@vantelo/contracts/runtimeStatus"
import * as z from "zod"
import { isDiskFull } from "../../files/isDiskFull.ts"
import { jsonText, replaceFile } from "../../files/replaceFile.ts"
import { sanitizeFilename, withEnding } from "../../files/sanitizeFilename.ts"
import { isPresent } from "../../runtime/presence.ts"
import { complaintOf, type EndedProcess, hasSucceeded } from "../../runtime/process/EndedProcess.ts"
import { checkNativeEditPlan } from "./checkNativeEditPlan.ts"
import { materializeNativeEditPlan } from "./materializeNativeEditPlan.ts"
import { NativeEditPythonRunner } from "./NativeEditPythonRunner.ts"
import { loadNativeEditLibrary } from "./nativeEditLibrary.ts"
import { parseNativeEditValidation } from "./nativeEditValidation.ts"
import { requireAcceptedQuality } from "./qualityGate.ts"
import { WORKSPACE_NAME, workspacePaths } from "./workspacePaths.ts"

/** Where the project keeps what the last application did, and what its check has said. */
const executionPath = "validation/native-edit-execution.json"
/**
 * Lies in the project, not in the workspace, so it outlives the workspace's removal.
 */
export const NATIVE_EDIT_QUALITY_REPORT_RELATIVE_PATH = "validation/native-edit-quality.json"

/**
 * Strict: a record with a missing or unknown field, or another schema version, is refused instead
 * of half read.
 */
const executionSchema = z.strictObject({
  schemaVersion: z.literal(1),
  fileName: z.string(),
  pagePlanPresent: z.boolean(),
  pagePlan: nativeEditPagePlanSchema,
})

/** The deck itself won't do: it is damaged, locked or too long, and its user has to take another. */
export class UnusableDeck extends Error {
  override readonly name = "UnusableDeck"
}

export interface DeckOfProject {
  readonly project: DazUrezidProjectRef
  /** Inside the project, with slashes. */
  readonly sourceRelativePath: string
  readonly signal?: AbortSignal | undefined
}

export interface PlanForDeck extends DeckOfProject {
  readonly plan: NativeFillPlan
}

export interface PlanToApply extends PlanForDeck {
  /** What the new deck is called, before the time and the ending. */
  readonly outputBaseName: string
}

export interface NativeEditOptions {
  readonly pythonExecutable: string
  readonly skillRoot: string
  readonly now: () => Date
}

/** Puts new words and figures into a copy of the user's deck. */
export class NativeEditAdapter {
  readonly #runner: NativeEditPythonRunner
  readonly #now: () => Date

  /**
   * The clock stays here, as only the output's name needs it; the rest goes to the runner.
   */
  constructor({ now, ...runtime }: NativeEditOptions) {
    this.#runner = new NativeEditPythonRunner(runtime)
    this.#now = now
  }

  /**
   * The first call pays for the import of the deck. Later calls find the workspace and read the
   * library from it, as long as the deck is the same.
   */
  async analyze(deck: DeckOfProject): Promise<NativeFillSlideLibrary> {
    return (await this.#open(deck)).library
  }

  async check({ plan, ...deck }: PlanForDeck): Promise<NativeFillCheck> {
    return checkNativeEditPlan((await this.#open(deck)).library, plan)
  }

  async apply(input: PlanToApply): Promise<NativeFillArtifact> {
    const { projectPath } = input.project
    const { workspace, library } = await this.#open(input)
    let delivered: string | undefined
    try {
      const { fileName, output, pagePlan } = await this.#write(input, workspace, library)
      const target = join(projectPath, workspacePaths.exports, fileName)
      // The exclusive flag makes the copy fail if the name is taken, so no earlier export is
      // overwritten.
      await copyFile(output, target, constants.COPYFILE_EXCL)
      // Set only once the copy has succeeded. If it failed because the file was there before, the
      // cleanup below must not delete that older file.
      delivered = target
      // The bytes should be on disk before the record names the file, or a crash could leave a
      // record of a deck that isn't whole.
      await flush(target)
      const pagePlanPresent = await isPresent(join(workspace, workspacePaths.pagePlan))
      // The record comes last, since validation trusts it to name a finished deck. A failure
      // before this point leaves the record of the previous application in place.
      replaceFile(join(projectPath, executionPath), jsonText({ schemaVersion: 1, fileName, pagePlanPresent, pagePlan }))
      return { fileName }
    } catch (failure) {
      // Failures of the cleanup are swallowed, here and in the next step, so that the caller
      // learns of the first failure and not of a later one.
      if (delivered) await rm(delivered, { force: true }).catch(() => {})
      await this.#renew(input).catch(() => {})
      throw failure
    }
  }

  async validate({ project, signal }: Pick<DeckOfProject, "project" | "signal">): Promise<NativeFillValidation> {
    const { projectPath } = project
    // Without an application there is no record, and reading it throws.
    const execution = executionSchema.parse(JSON.parse(await readFile(join(projectPath, executionPath), "utf8")))
    const { fileName, pagePlan, pagePlanPresent } = execution
    // The check runs on the copy in the workspace under its short name, which is worked out again
    // from the recorded one.
    const exported = exportedName(fileName)
    const delivery = await this.#runner.delivery(projectPath, exported, { signal })
    requireSuccess(delivery)
    // Written during the export, so it's there only while the workspace of that application is.
    const report = join(await this.#runner.open(projectPath), workspacePaths.validation, reportName(exported))
    const postflight: unknown = JSON.parse(await readFile(report, "utf8"))
    return parseNativeEditValidation({
      ...{ postflight, fileName, pagePlan, pagePlanPresent },
      deliveryStdout: delivery.stdout,
    })
  }

  /**
   * Does the part that happens in the workspace and returns the path of the export. The new deck
   * isn't in the project's exports yet; only the quality report is copied out from here.
   */
  async #write(
    { project, plan, outputBaseName, signal }: PlanToApply,
    workspace: string,
    library: NativeFillSlideLibrary,
  ) {
    const { projectPath } = project
    // The plan is checked again, against the library as it was opened just now, because the user
    // may have confirmed it against an earlier one.
    if (checkNativeEditPlan(library, plan).summary.error > 0) throw new Error("Confirmed Edit Native plan is invalid")
    // This has to come before the quality check and the export, which both work on the pages in
    // the workspace. The second result says whether charts and tables are to be written as native
    // data.
    const { pagePlan, nativeData } = await materializeNativeEditPlan(workspace, library, plan)
    const quality = await this.#runner.quality(projectPath, { signal })
    // Code 0 means no faults and 1 means faults listed in the report; both leave a report to read.
    // Any other code, a missing one (taken as -1), or a process that didn't end by itself counts
    // as a failure of the check.
    if (quality.result.termination !== "exit" || ![0, 1].includes(quality.result.exitCode ?? -1)) {
      throw new Error(`DAZ Urezid quality check failed: ${complaintOf(quality.result)}`)
    }
    const report = await readFile(quality.report, "utf8")
    // Copied before the verdict, because a refusal throws and the workspace, with the original
    // report, is then made anew.
    replaceFile(join(projectPath, NATIVE_EDIT_QUALITY_REPORT_RELATIVE_PATH), report)
    // Faults don't have to end the work: the gate gets the warnings that the plan accepts and
    // throws if the report isn't good enough.
    if (quality.result.exitCode === 1) requireAcceptedQuality(report, workspace, plan.acceptedWarningCodes)
    const fileName = outputName(outputBaseName, this.#now())
    const { result, output } = await this.#runner.export(projectPath, exportedName(fileName), nativeData, { signal })
    requireSuccess(result)
    // Asks about the entry itself and not what a link points to, so a link in the output's place
    // is refused.
    if (!(await lstat(output)).isFile()) throw new Error("DAZ Urezid did not create the Edit Native export")
    return { fileName, output, pagePlan }
  }

  /** The deck as pages. A workspace that belongs to another deck, or in which somebody died at work, is made anew. */
  async #open(deck: DeckOfProject) {
    try {
      return await this.#prepare(deck)
    } catch (failure) {
      // A deck that is itself unusable would fail again, and without a workspace there is nothing
      // stale to blame. In both cases a second try is pointless.
      if (failure instanceof UnusableDeck || !(await isPresent(workspaceOf(deck)))) throw failure
      await removeWorkspace(deck)
      // Stands outside the try, so a second failure goes to the caller and there is no endless
      // retrying.
      return this.#prepare(deck)
    }
  }

  async #prepare({ project, sourceRelativePath, signal }: DeckOfProject) {
    const { result, workspace } = await this.#runner.prepare(project.projectPath, sourceRelativePath, { signal })
    // A full disk can end the command with the same code. That isn't the deck's fault, so it falls
    // through to the general error below, and the user isn't told to take another deck.
    if (result.exitCode === UNREADABLE && !isDiskFull(new Error(result.stderr))) {
      throw new UnusableDeck(complaintOf(result))
    }
    requireSuccess(result)
    return { workspace, library: await loadNativeEditLibrary(workspace) }
  }

  /** Also for a caller who has left: the next attempt begins with the deck as it is. */
  async #renew({ project, sourceRelativePath }: DeckOfProject) {
    // The removal must come first. Otherwise the preparation would find a finished workspace of
    // the same deck and keep it with its changed pages.
    await removeWorkspace({ project })
    // No signal is passed, as one that is already aborted would stop this import too.
    await this.#runner.prepare(project.projectPath, sourceRelativePath)
  }
}

/** So the presentation runtime ends when it can't work with what it was given. */
const UNREADABLE = 2

const requireSuccess = (result: EndedProcess & { readonly command: string }) => {
  if (!hasSucceeded(result)) throw new Error(`DAZ Urezid command ${result.command} failed: ${complaintOf(result)}`)
}

const workspaceOf = ({ project }: Pick<DeckOfProject, "project">) => join(project.projectPath, WORKSPACE_NAME)

/**
 * A missing folder is no error. The retries help when a file is held for a moment, as happens on
 * Windows.
 */
const removeWorkspace = (deck: Pick<DeckOfProject, "project">) =>
  rm(workspaceOf(deck), { recursive: true, force: true, maxRetries: 5 })

const flush = async (path: string) => {
  // Opened for writing although nothing is written, because Windows refuses to flush a file that
  // is open for reading only.
  await using file = await open(path, "r+")
  await file.sync()
}

/**
 * Uses local time. "Plan" on 5 March 2024 at 09:07:02.045 becomes "Plan_20240305-090702-045.pptx".
 * The runner refuses names of another form, so a change here has to fit its pattern.
 */
const outputName = (baseName: string, time: Date): string => {
  const part = (value: number, length = 2) => String(value).padStart(length, "0")
  const day = part(time.getFullYear(), 4) + part(time.getMonth() + 1) + part(time.getDate())
  const clock = part(time.getHours()) + part(time.getMinutes()) + part(time.getSeconds())
  // The underscore at the start is the only one in the ending. The short name is cut at the last
  // underscore, so another one further on would spoil it.
  const ending = `_${day}-${clock}-${part(time.getMilliseconds(), 3)}`
  // The base name is cleaned before the ending is added, so that cleaning can't touch the time.
  return withEnding(sanitizeFilename(`${baseName}.pptx`), ending)
}

/** Python can't open long paths on Windows, so it knows the deck by its time alone. */
const exportedName = (fileName: string) => `deck${fileName.slice(fileName.lastIndexOf("_"))}`

/** So the exporter calls what it found in its own deck. */
const reportName = (exported: string) => exported.replace(/\.pptx$/, ".report.json")
